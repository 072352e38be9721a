import type { MutationResult } from '../mutation-result.ts';

export interface ImportedFile {
  readonly id: number;
  readonly originalName: string;
  readonly storedName: string;
  readonly path: string;
}

/** A file over the size limit. */
export interface BlockedImport {
  readonly originalName: string;
  readonly sizeBytes: number;
  readonly maxAllowedBytes: number;
}

export interface NotImportedFile {
  readonly originalName: string;
  /** The file's position in the selection, from 1. */
  readonly selectionIndex: number;
  readonly outcome: 'failed' | 'canceled' | 'unknown' | 'not_attempted';
}

/** A selected file that isn't in the case, whatever the reason. */
export interface LeftOutFile {
  readonly originalName: string;
  /** A sentence, such as "Access denied." */
  readonly reason: string;
}

/** The outcome of one import. An import that ends before its first copy has only `added` and the base fields. */
export interface EvidenceImportResult extends MutationResult {
  /** The registered files, in selection order. They stay registered whatever else the result says. */
  readonly added: readonly ImportedFile[];
  /** Every other selected file. */
  readonly leftOut?: readonly LeftOutFile[];
  readonly caseId?: number;
  readonly committed?: boolean;
  readonly autoLockRequested?: boolean;
  readonly autoLockedCount?: number;
  /** The import was interrupted after its first file; `message` and `notImported` say where and why. */
  readonly partial?: true;
  readonly message?: string;
  readonly notImported?: readonly NotImportedFile[];
  readonly cleanupIncomplete?: true;
  readonly registrationOutcomeUnknown?: true;
}
