import type { ArtifactPathIdentity } from '../artifact-path-identity.ts';
import type { InventorySummary, PackageEntryInventory } from './entry-inventory.ts';

export type PublicationPhase =
  'declared' | 'prepared' | 'published' | 'registered' | 'complete' | 'abandoned';

/** Binds the owner record to the journal's exact bytes. */
export interface PublicationPointer {
  readonly file: 'publication.json';
  readonly sha256: string;
  readonly sizeBytes: number;
  readonly phase: PublicationPhase;
}

/** A hidden folder beside a destination, in which an export is built. */
export interface BuildFolder {
  readonly path: string;
  /** Device and file number of each component below the volume root. */
  readonly identity: { readonly chain: readonly (readonly [dev: string, ino: string])[] };
}

/** `owner.json`: names the process that owns an operation folder. */
export interface StagingOwnerRecord {
  readonly product: 'kestrune';
  readonly version: 1;
  readonly id: string;
  readonly pid: number;
  readonly processStartedAt: string;
  readonly createdAt: string;
  readonly state: 'temporary' | 'prepared' | 'published' | 'registered';
  readonly reservedBytes: number;
  readonly identity: ArtifactPathIdentity;
  readonly publication?: PublicationPointer;
  readonly workspaces?: readonly BuildFolder[];
  readonly outputId?: string;
}

/** A private folder for one capture or publication. After a crash, the sweep finds it and cleans up. */
export interface IntegrityStagingOperation {
  readonly id: string;
  readonly directory: string;
  /** Called only by the journal. */
  updatePublicationPointer(pointer: PublicationPointer): void;
  /** Registers a hidden build folder beside a destination, so that the sweep removes it after a crash. Creates it. */
  registerWorkspace(directory: string): void;
  /** Frees the slot and keeps the folder for recovery. */
  retain(): void;
  /** Removes the folder, or refuses while its journal has anything pending; frees the slot either way. */
  cleanup(): Promise<void>;
}

export interface StagingRequest {
  readonly estimatedBytes: number;
  readonly signal?: AbortSignal | undefined;
  readonly spaceMarginBytes?: number;
}

export interface IntegrityStaging {
  readonly root: string;
  /** Waits up to 15 s for its turn. */
  begin(request: StagingRequest): Promise<IntegrityStagingOperation>;
  /** Clears what ended processes have left, a few folders at a time. */
  sweep(options: StagingSweepOptions): Promise<StagingSweepResult>;
}

export interface StagingSweepOptions {
  /** Throws if the database can't be checked; the folder is then kept. */
  readonly askDatabase: (question: StagingQuestion) => Promise<StagingAnswer>;
  readonly maxDirectories?: number;
  readonly maxEntries?: number;
  readonly maxMs?: number;
}

/** What the sweep asks before it removes the folder of an ended operation. */
export interface StagingQuestion {
  readonly directory: string;
  /** The candidates that would be removed with the folder. */
  readonly candidates: readonly string[];
  /** Null if the operation never declared one. */
  readonly journal: PublicationJournalRecord | null;
}

export interface StagingAnswer {
  /** Whether a record names the folder, something in it or one of the candidates. */
  readonly isReferenced: boolean;
  /** Whether the intake was registered; `unknown` if this may not be the database that it was meant for. */
  readonly registration: 'found' | 'missing' | 'unknown';
  /** Whether the database is still the same and unchanged. */
  isCurrent(): boolean;
}

export interface StagingSweepResult {
  readonly inspected: number;
  readonly removed: number;
  readonly preserved: number;
  /** Kept folders with a journal: something may be published and not recorded. */
  readonly pendingPublications: number;
  readonly bytesRemoved: number;
  /** Whether folders remain for the next sweep. */
  readonly more: boolean;
  readonly failures: readonly SweepFailure[];
}

export interface SweepFailure {
  readonly operationId: string;
  readonly reason: string;
  /** A build folder that a person has to remove. */
  readonly path?: string;
}

/** Describes the publication for recovery. */
export interface PublicationContext {
  readonly kind: string;
  readonly workspaceId: string;
  readonly caseId?: number | null;
  readonly entityId?: string | null;
  readonly revisionId?: string | null;
}

export interface PublicationPlan extends PublicationContext {
  readonly entries: readonly PlannedPublication[];
}

export interface PlannedPublication {
  readonly id: string;
  /** A folder is always the only entry of its plan. */
  readonly entryType?: 'directory';
  readonly candidatePath: string;
  readonly finalPath: string;
  /** Needed to replace an output: proof that it is the caller's. */
  readonly expectedDestinationIdentity?: ArtifactPathIdentity;
  /** Where the replaced output waits until the publication is complete; in the final name's folder. */
  readonly previousPath?: string | null;
}

export type PreparedPublication = {
  readonly id: string;
  /** Another free name in the same folder, if someone has taken the declared one. */
  readonly finalPath?: string;
  readonly candidateIdentity: ArtifactPathIdentity;
} & ({ readonly sha256: string; readonly sizeBytes: number } | PackageEntryInventory);

export interface FinishedPublication {
  readonly id: string;
  readonly finalIdentity: ArtifactPathIdentity;
  readonly previousIdentity?: ArtifactPathIdentity | null;
  readonly unstableFileIds?: boolean;
}

/** The write-ahead journal of one publication. Each phase is on disk before its call returns. */
export interface PublicationJournal {
  declare(plan: PublicationPlan): void;
  /** May be repeated with another final name until something is published. */
  prepare(values: readonly PreparedPublication[]): void;
  markPublished(values: readonly FinishedPublication[]): void;
  markRegistered(receipt: { readonly receiptId: string; readonly receiptHash?: string | null }): void;
  /** Refuses while a candidate or a replaced output is still there. */
  markComplete(): void;
  /** Records that nothing was published, and retains the operation. Does nothing before `declare`. */
  abandon(): void;
}

/** `publication.json`. Each phase adds to the entries or updates their identities. */
export interface PublicationJournalRecord {
  readonly product: 'kestrune';
  readonly version: 1;
  readonly operationId: string;
  readonly phase: PublicationPhase;
  readonly context: Required<PublicationContext>;
  readonly entries: readonly PublicationJournalEntry[];
  readonly createdAt: string;
  readonly updatedAt: string;
  readonly receipt?: { readonly receiptId: string; readonly receiptHash: string | null };
  readonly cleanupComplete?: true;
}

export interface PublicationJournalEntry extends Partial<InventorySummary> {
  readonly id: string;
  readonly entryType?: 'directory';
  readonly candidatePath: string;
  readonly finalPath: string;
  readonly previousPath: string | null;
  /** Absent at first for a file; the written candidate once it is prepared. */
  readonly candidateIdentity: ArtifactPathIdentity;
  /** The final name before publication. */
  readonly destinationIdentity: ArtifactPathIdentity;
  readonly previousIdentity: ArtifactPathIdentity | null;
  readonly sha256?: string;
  readonly finalIdentity?: ArtifactPathIdentity;
  readonly publishedPreviousIdentity?: ArtifactPathIdentity | null;
  readonly unstableFileIds?: true;
}
