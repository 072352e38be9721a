/** What the host's verification of a package answers, and its verdict in words, for the windows and the report. */
import { countOf } from '../text.ts';
import type { DeclarationType, ParsedManifest } from './manifest-rules.ts';

export interface FileOutcome {
  /** Null when the file could not be compared; `reason` says why. */
  readonly match: boolean | null;
  readonly reason: 'missing_entry' | 'missing_manifest_hash' | 'unreadable_entry' | null;
}

/** One declaration. The manifest's descriptive fields are carried along. */
export interface ManifestVerificationEntry {
  readonly type: DeclarationType;
  readonly filename: string;
  /** See `findOriginalName`. */
  readonly originalName: string;
  readonly relativePath: string;
  readonly sha256: string;
  readonly sizeBytes: number | null;
  readonly missingHash: boolean;
}

export interface PackageFileResult extends ManifestVerificationEntry, FileOutcome {
  readonly actualHash: string | null;
  readonly expectedSizeBytes: number | null;
  readonly actualSizeBytes: number | null;
  readonly sizeMatch: boolean | null;
  /** Whether the entry holds as many bytes as the archive declares. Null when it was not read to its end. */
  readonly archiveSizeConsistent: boolean | null;
  readonly verificationError: string | null;
}

export interface VerificationSummary {
  readonly total: number;
  readonly intact: number;
  readonly modified: number;
  /** Includes missing files. */
  readonly unverifiable: number;
}

export interface EntryTiming {
  /** The position among the declarations, from 1. */
  readonly index: number;
  readonly type: DeclarationType;
  readonly method: number;
  readonly compressedBytes: number;
  readonly uncompressedBytes: number;
  readonly elapsedMs: number;
}

export interface VerificationDiagnostics {
  /** Names the reader of an encrypted package. */
  readonly engine?: string;
  readonly archiveBytes: number;
  readonly entryCount: number;
  readonly totalBytes: number;
  readonly bytesProcessed: number;
  readonly elapsedMs: number;
  readonly cpuUserMs: number;
  readonly cpuSystemMs: number;
  readonly throughputBytesPerSecond: number;
  readonly methodCounts: Readonly<Record<string, number>>;
  readonly slowestEntry: EntryTiming | null;
  readonly entryTimings: readonly EntryTiming[];
}

/** `ok` means that every declaration has a result, not that the files are intact. */
export interface CheckedPackage {
  readonly ok: true;
  readonly manifest: ParsedManifest;
  readonly results: readonly PackageFileResult[];
  readonly caseNo: string;
  readonly caseTitle: string;
  readonly exportedAt: string | null;
  readonly exportedBy: string | null;
  readonly software: string | null;
  readonly formatVersion: string | null;
  readonly summary: VerificationSummary;
  readonly diagnostics: VerificationDiagnostics;
  /** Files that the manifest doesn't list, but that file managers leave anywhere. They don't count. */
  readonly fileManagerFiles: readonly string[];
  readonly encrypted?: true;
  readonly encryption?: 'AES-256';
}

export interface VerificationFailure {
  readonly ok: false;
  readonly reason: string;
  readonly code?:
    | 'password_required'
    | 'invalid_password'
    | 'partially_encrypted_archive'
    | 'manifest_required'
    | 'unexpected_archive_entries'
    | 'folder_package';
  readonly encrypted?: true;
  readonly unexpectedEntries?: readonly string[];
}

export type PackageVerificationResult = CheckedPackage | VerificationFailure;

export interface VerificationProgress {
  readonly completed: number;
  readonly total: number;
  readonly bytesProcessed: number;
  readonly totalBytes: number;
}

/** The answer for a ZIP that the user picked. `selectedPath` may be sent back once, with a password. */
export type ChosenZipVerification =
  | CheckedPackage
  | (VerificationFailure & { readonly selectedPath?: string })
  | { readonly ok: false; readonly canceled: true }
  | { readonly ok: false; readonly error: string };

export interface RecordedPackageFacts {
  readonly packageId: number;
  readonly packageName: string;
  readonly exportedAt: string | null;
  readonly exportedBy: string | null;
  readonly zipPath: string;
  readonly zipExists: boolean;
  readonly storedZipHash: string | null;
  readonly currentZipHash: string | null;
  /** Null when either hash is missing. */
  readonly zipMatch: boolean | null;
}

export interface RecordedFileResult extends FileOutcome {
  readonly filename: string;
  readonly storedName: string;
  readonly originalName: string;
  readonly expectedHash: string | null;
  readonly currentHash: string | null;
  readonly sizeBytes: number | null;
  readonly itemType: DeclarationType;
}

export interface RecordedPackageVerification extends RecordedPackageFacts {
  readonly ok: true;
  readonly packageVersion: number | null;
  readonly purpose: string | null;
  readonly encrypted: boolean;
  readonly caseId: number;
  readonly caseNo: string;
  readonly perFile: readonly RecordedFileResult[];
  readonly summary: VerificationSummary;
  /** As in `CheckedPackage`. */
  readonly fileManagerFiles: readonly string[];
  /** Every file is intact, and the ZIP has the hash recorded at its export. */
  readonly integrityVerified: boolean;
}

export type RecordedPackageFailure = VerificationFailure & Partial<RecordedPackageFacts>;

const REASON_LABELS = {
  missing_entry: 'MISSING - File absent from package',
  missing_manifest_hash: 'UNVERIFIABLE - Missing manifest SHA-256',
  unreadable_entry: 'UNVERIFIABLE - File could not be read',
};

export function matchLabel({ match, reason }: FileOutcome): string {
  if (match !== null) return match ? 'INTACT' : 'MODIFIED';
  return reason ? REASON_LABELS[reason] : 'UNVERIFIABLE - Verification unavailable';
}

/** What is wrong must not be looked for among thousands of intact files. */
export const wrongFirst = <Result>(
  results: readonly Result[],
  isIntact: (result: Result) => boolean,
): Result[] => [...results].sort((one, other) => Number(isIntact(one)) - Number(isIntact(other)));

export const isIntactFile = ({ match }: FileOutcome): boolean => match === true;

export interface VerificationVerdict {
  readonly total: number;
  readonly intact: number;
  readonly modified: number;
  readonly missing: number;
  readonly unverifiable: number;
  /** `warning` when nothing is known to be wrong, but something could not be checked. */
  readonly tone: 'success' | 'warning' | 'danger';
  readonly label: string;
}

export function verificationVerdict(
  files: readonly FileOutcome[],
  zipMatch: boolean | null,
): VerificationVerdict {
  const total = files.length;
  const intact = files.filter(isIntactFile).length;
  const modified = files.filter(({ match }) => match === false).length;
  const missing = files.filter(({ reason }) => reason === 'missing_entry').length;
  const unverifiable = total - intact - modified - missing;
  const counts = { total, intact, modified, missing, unverifiable };
  if (total > 0 && intact === total && zipMatch) {
    return { ...counts, tone: 'success', label: `All ${countOf(total, 'file')} verified intact` };
  }
  const problems = [
    modified > 0 && `${countOf(modified, 'file')} modified`,
    missing > 0 && `${countOf(missing, 'file')} missing from package`,
    unverifiable > 0 && `${countOf(unverifiable, 'file')} could not be checked`,
    zipMatch === false && 'ZIP has been modified',
  ].filter(Boolean);
  return {
    ...counts,
    tone: modified || missing || zipMatch === false ? 'danger' : 'warning',
    label: problems.length
      ? `NOT VERIFIED: ${problems.join(', ')}`
      : 'NOT VERIFIED - Integrity verification incomplete or mismatched',
  };
}
