/** The request and the answers of `case:exportFull`. */
import type { GraphNodePosition } from '../graph/graph-data.ts';
import type { MutationResult } from '../mutation-result.ts';
import type {
  ExportPublicationReceipt,
  FolderPublicationReceipt,
  SavedOutput,
} from '../outputs/saved-output.ts';
import type { FullExportResultContract } from './export-result.ts';
import type { IncidentMapWorkspaces } from './manifest.ts';

/** Each flag is on unless it is exactly false; `includeRecon` is on only if it is true. */
export interface ExportPackageOptions {
  readonly includeFiles?: boolean;
  readonly includeEvidenceCoc?: boolean;
  readonly includeReport?: boolean;
  readonly includeTimeline?: boolean;
  readonly includeLinkAnalysis?: boolean;
  /** Where Link Analysis shows the records of the case; its PDF follows that arrangement. */
  readonly linkAnalysisPositions?: readonly GraphNodePosition[];
  readonly includeIncidentMap?: boolean;
  readonly includeRecon?: boolean;
  /** The storage setting of the same name can switch it off. */
  readonly includeManifest?: boolean;
  /** A ZIP instead of a folder. */
  readonly compress?: boolean;
  readonly packagePassword?: string;
}

export type PackageReceipt = ExportPublicationReceipt | FolderPublicationReceipt;

export type SavedPackage = SavedOutput<PackageReceipt> &
  Omit<MutationResult, 'reason' | 'canceled'> & {
    readonly canceled?: undefined;
    readonly completionAuditRecorded: boolean;
    readonly packageRegistered: boolean;
    /** The published package, also when it is a folder. */
    readonly zipPath: string;
    /** Null for a folder, and for a ZIP that did not match after saving. */
    readonly zipHash: string | null;
    readonly fileCount: number;
    readonly evidenceFileCount: number;
    readonly physicalFileCount: number;
    readonly reconFileCount: number;
    readonly statementFileCount: number;
    readonly includeManifest: boolean;
    readonly mapExported: boolean;
    readonly incidentMapWorkspaces: IncidentMapWorkspaces;
    readonly encrypted: boolean;
    readonly exportResult: FullExportResultContract;
  };

/** The user closed a dialog. Only the destination dialog's answer has the optional members. */
export interface CancelledPackage extends Partial<Omit<MutationResult, 'ok' | 'canceled' | 'reason'>> {
  readonly ok: false;
  readonly canceled: true;
  readonly reason: 'cancelled';
  readonly artifactCreated?: undefined;
  readonly exportResult?: FullExportResultContract;
}

/** Every other outcome is a rejection, and then nothing was published. */
export type FullExportAnswer = (SavedPackage | CancelledPackage) & { readonly jobId?: string };
