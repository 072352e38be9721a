import type { CaseDbEncryptionStatus } from '../backup/encryption.ts';
import type { CaseSummary } from '../cases/case-summary.ts';
import type { RelocationFailure } from '../custody/custody-media.ts';
import type { OverdueTaskRow } from '../workstream/case-work.ts';
import type { EndedWork } from '../workstream/ended-work.ts';
import { answers, channel, nothing } from './define.ts';

export interface WorkspacePaths {
  /** The user's own folder; the others are shared. */
  readonly userData: string;
  readonly dataDir: string;
  readonly dbPath: string;
  /** Keeps the files of damaged or missing databases; '' if there are none. */
  readonly corruptDbDir: string;
}

/** The recovery of a damaged case database, until an administrator acknowledges it. */
export interface CorruptDbRecoveryState {
  readonly recoveredFromCorruptDb: true;
  readonly markerId: string;
  readonly status: 'quarantine_pending' | 'acknowledgement_required' | 'acknowledged';
  readonly createdAt: string;
  readonly completedAt: string;
  readonly acknowledgedAt: string;
  readonly acknowledgedBy: string;
  readonly acknowledgedRole: string;
  readonly detectedBy: string;
  readonly detectedRole: string;
  /** A whole sentence for the user. */
  readonly message: string;
  /** Where the damaged files are kept. */
  readonly quarantineDir: string;
  /** The names of these files. */
  readonly moved: readonly string[];
  readonly reason: string;
}

/** What the page shows first. */
export interface OpenedWorkspace {
  /** The shared settings as this user sees them. */
  readonly settings: Readonly<Record<string, unknown>>;
  readonly cases: readonly CaseSummary[];
  readonly activeCaseId: number | null;
  /** The first of the overdue tasks. */
  readonly overdue: readonly OverdueTaskRow[];
  readonly overdueCount: number;
  readonly dbEncryption: CaseDbEncryptionStatus;
  readonly recovery: null;
  /** The items whose photo or attachment couldn't be moved into the evidence root; only the first are listed. */
  readonly custodyRelocation?: {
    readonly failureCount: number;
    readonly failures: readonly RelocationFailure[];
  };
  /** What the user doesn't know yet of their own work. */
  readonly endedWork?: readonly EndedWork[];
}

export interface LockedWorkspace {
  readonly dbLocked: true;
  readonly dbEncryption: CaseDbEncryptionStatus;
}

export interface RecoveredWorkspace {
  /** An administrator has to give the passphrase before they can acknowledge the recovery. */
  readonly dbLocked: boolean;
  readonly dbEncryption: CaseDbEncryptionStatus;
  readonly recovery: CorruptDbRecoveryState & {
    /** Whether the passphrase opens the database, or is the one for the new database. */
    readonly passphraseMode: 'unlock' | 'create' | 'none';
  };
}

export type BootstrapResult = (OpenedWorkspace | LockedWorkspace | RecoveredWorkspace) & {
  /**
   * What a restore has to tell, as long as no administrator has confirmed it. Others read only that the database was
   * missing.
   */
  readonly restoreNotes?: readonly string[];
};

export interface RecoveryAcknowledgement {
  readonly ok: true;
  readonly markerId: string;
  /** An interrupted acknowledgement was completed; its administrator and time are kept. */
  readonly recoveredAcknowledgement?: boolean;
  readonly alreadyAcknowledged?: true;
  readonly markerCleanupPending?: boolean;
}

const answersDone = answers<{ readonly ok: true }>();

export const workspaceChannels = {
  bootstrap: channel('qel:bootstrap', 'viewer', nothing, answers<BootstrapResult>()),
  acknowledgeRecovery: channel(
    'qel:acknowledgeRecovery',
    'admin',
    (markerId: string) => ({ markerId }),
    answers<RecoveryAcknowledgement>(),
  ),
  getPaths: channel('qel:paths', 'open', nothing, answers<WorkspacePaths>()),
  appRelaunch: channel('app:relaunch', 'officer', nothing, answersDone),
  appFocusWindow: channel('app:focusWindow', 'open', nothing, answersDone),
  appReloadRenderer: channel('app:reloadRenderer', 'open', nothing, answersDone),
} as const;
