import type { Stats } from 'node:fs';
import type { VerifiedIntake } from '../../../shared/evidence/verified-intake.ts';
import type { FileIdentityRecord } from '../capture/file-identity.ts';
import type { PickedPath } from '../picked-path.ts';
import type { IntegrityStaging } from '../staging/staging-types.ts';
import type { INTAKE_KINDS, IntakeKind } from './intake-kinds.ts';

/** What recovery looks for after a crash: one record for each original. */
export interface RegisteredIntake {
  readonly foundBy: (typeof INTAKE_KINDS)[IntakeKind];
  readonly dataDir: string;
  readonly originals: readonly { readonly operationId: string; readonly finalPath: string }[];
}

/** What an intake needs of the case database; `QelDb` has it. */
export interface IntakeDatabase {
  /** A durable transaction that rolls back unless recovery could find the registration that `work` wrote. */
  runIntakeTransaction<Result>(intake: RegisteredIntake, work: () => Result): Result;
}

/** Bytes that the page sent. They are written to a private file first, and copied from there. */
export interface ReceivedBytes {
  readonly bytes: Uint8Array;
  /** With its dot. */
  readonly extension: string;
  /** Reads the private file, for a thumbnail, say. It may write up to 16 MiB into `tempFolder`. */
  inspect?(path: string, tempFolder: string): Promise<void>;
}

/** The verified copy. Until it is published, it exists only at `candidatePath`. */
export interface CopiedOriginal {
  readonly sha256: string;
  readonly sizeBytes: number;
  /** The source as it was when the copy began. */
  readonly sourceStat: Stats;
  readonly candidatePath: string;
}

/** The original under its final name. */
export interface StoredOriginal extends Omit<CopiedOriginal, 'candidatePath'> {
  readonly path: string;
  /** For `assertFileIdentity`, before the file is read again. */
  readonly identity: FileIdentityRecord;
  /** Goes into the metadata of the registration's audit row, under this name. */
  readonly verifiedIntake: VerifiedIntake;
}

export type IntakeStep =
  'Checking uploaded original' | 'Capturing original' | 'Publishing original' | 'Verifying saved original';

/** Each step is reported once without numbers; the steps that move bytes then report them too. */
export type IntakeProgress = {
  readonly currentStep: IntakeStep;
  /** Whole percent of the step. */
  readonly progress?: number;
  readonly bytesDone?: number;
  readonly totalBytes?: number;
};

/** Where originals go, and the checks between the steps. */
export interface IntakeTarget {
  readonly kind: IntakeKind;
  readonly db: IntakeDatabase;
  readonly dataDir: string;
  readonly caseId: number;
  /** The record that the original belongs to, where it exists already. */
  readonly entityId?: string;
  readonly signal?: AbortSignal | undefined;
  /** The page's id for the work, not the staging operation's. */
  readonly operationId?: string | undefined;
  readonly staging?: Pick<IntegrityStaging, 'begin'>;
  reportProgress?(progress: IntakeProgress): void;
  /** The caller's checks that may wait, usually `call.revalidate`. Runs between the steps. */
  revalidate(): Promise<unknown>;
  /** Throws when the target has changed. Runs after each `revalidate`, and first in the transaction. */
  assertCurrent(): unknown;
}

export interface IncomingOriginal {
  /** A file that the user selected, or bytes from the page. */
  readonly source: { readonly path: PickedPath } | ReceivedBytes;
  /** Must be free; missing folders are created. */
  readonly finalPath: string;
  /** Names another free path in the same folder if someone takes `finalPath` during the copy. Without it, the intake fails. */
  anotherPath?(): string;
  /** Decides, once hash and size are known, whether to keep the copy. It may ask the user. */
  accept?(copy: CopiedOriginal): boolean | Promise<boolean>;
}

export interface OriginalIntake<Result> extends IntakeTarget, IncomingOriginal {
  /** Writes the record and its audit row, synchronously. The transaction is already open. */
  register(original: StoredOriginal): Result;
  /** Runs right after the commit, to remove a replaced file, say. A throw only sets `cleanupIncomplete`. */
  afterCommit?(): void;
  /** Names the new record in the journal, such as "evidence:12". */
  receiptId(result: Result, original: StoredOriginal): string;
}

/** Originals that come in one by one and are registered together. */
export interface OriginalBatch {
  /** Copies one more original to its final name. A failure concerns this one alone. */
  add(incoming: IncomingOriginal): Promise<AddedOriginal>;
  /**
   * Registers all that were added, in the order of their adding, in one durable transaction. `write` adds their records
   * and the audit row, synchronously; `receiptId` names the record of each, such as "recon-clip:12".
   */
  register<Result>(
    write: (originals: readonly StoredOriginal[]) => Result,
    receiptId: (result: Result, index: number) => string,
  ): Promise<BatchOutcome<Result>>;
}

/** `cleanupIncomplete`: temporary files or an unregistered copy remain, for staging recovery to remove. */
type Outcome<Kinds> = { readonly cleanupIncomplete: boolean } & Kinds;

type NotRegistered =
  /** Nothing was registered; a cancel ends here too. Once the copy is whole, the source isn't to blame. */
  | { readonly status: 'failed'; readonly error: Error; readonly isCopied: boolean }
  /** The disk failed during the commit: the file is kept, and recovery decides. Don't report a rollback. */
  | { readonly status: 'unknown'; readonly error: Error };

/** `accept` returned false. */
interface Declined {
  readonly status: 'declined';
}

interface Registered<Result> {
  readonly status: 'registered';
  readonly result: Result;
}

export type IntakeOutcome<Result> = Outcome<
  (Registered<Result> & { readonly original: StoredOriginal }) | Declined | NotRegistered
>;
export type AddedOriginal = Outcome<{ readonly status: 'added' } | Declined | NotRegistered>;
export type BatchOutcome<Result> = Outcome<Registered<Result> | NotRegistered>;
