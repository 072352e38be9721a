import { readId, readRecord } from '../values/read.ts';

/** All that a page may set on a draft. Paths, hashes and the signature status are the host's alone. */
export const DRAFT_CONTENT_FIELDS = [
  'providerEntityType',
  'providerEntityId',
  'providerName',
  'providerRole',
  'statementForm',
  'title',
  'method',
  'location',
  'language',
  'interpreterName',
  'takenAt',
  'bodyHtml',
  'signatureMethod',
  'signerName',
] as const;

export type DraftContentField = (typeof DRAFT_CONTENT_FIELDS)[number];
export type DraftContent = Readonly<Record<DraftContentField, string>>;

/** The signature status that each signature method gives at finalization. */
export const FINAL_SIGNATURE_STATUS = {
  typed_acknowledgment: 'acknowledged',
  wet_signature: 'pending_wet',
  external_signed: 'signed_external',
  declined: 'declined',
  unavailable: 'unavailable',
} as const;

export type SignatureMethod = keyof typeof FINAL_SIGNATURE_STATUS;
export type SignatureStatus = (typeof FINAL_SIGNATURE_STATUS)[SignatureMethod] | 'none' | 'signed_wet';

/** One revision of a statement. An absent text is ''. Paths are relative to the data folder, with "/". */
export interface StatementRecord extends DraftContent {
  readonly id: number;
  readonly caseId: number;
  readonly statementNumber: number;
  readonly statementLabel: string;
  readonly revisionNumber: number;
  /** Raised by every save. Save, void and finalize must name the version that the user saw. */
  readonly editVersion: number;
  readonly supersedesId: number | null;
  readonly previousPdfSha256: string;
  readonly status: 'draft' | 'finalized' | 'voided';
  readonly sourceKind: 'authored' | 'attached';
  readonly originalRelativePath: string;
  readonly originalName: string;
  readonly originalMime: string;
  readonly originalSizeBytes: number | null;
  readonly originalSha256: string;
  readonly pdfRelativePath: string;
  readonly pdfSizeBytes: number | null;
  readonly pdfSha256: string;
  readonly signatureStatus: SignatureStatus;
  readonly signedAt: string;
  readonly signedCopyRelativePath: string;
  readonly signedCopyMime: string;
  readonly signedCopySizeBytes: number | null;
  readonly signedCopySha256: string;
  readonly recordedAt: string;
  readonly createdBy: string;
  readonly createdAt: string;
  readonly updatedBy: string;
  readonly updatedAt: string;
  readonly finalizedBy: string;
  readonly finalizedAt: string;
  readonly voidedAt: string;
  readonly voidReason: string;
}

/** A revision whose file was just stored. `cleanupIncomplete`: the record stands, but temporary files remain. */
export type StoredStatement = StatementRecord & { readonly cleanupIncomplete?: true };

/** A retained file that can be opened from its statement. */
export type StatementFile = 'original' | 'signedCopy';

/** Any other attached file could be a program. */
export const canOpenFile = (name: string): boolean => /\.(pdf|png|jpe?g|tiff?|txt)$/i.test(name);

/** "STM-007". */
export const statementLabel = (number: unknown): string => `STM-${String(readId(number)).padStart(3, '0')}`;

/** "STM-007 R02". */
export const revisionName = ({ statementLabel, revisionNumber }: StatementRecord): string =>
  `${statementLabel} ${revisionLabel(revisionNumber)}`;

/** "R02", as in folder and file names. */
export const revisionLabel = (number: number): string => `R${String(number).padStart(2, '0')}`;

/** Keeps only the draft content fields of a payload, with their values unchanged. */
export function statementDraftContent(payload: unknown): Partial<Record<DraftContentField, unknown>> {
  const given = readRecord(payload);
  const fields = DRAFT_CONTENT_FIELDS.filter((field) => Object.hasOwn(given, field));
  return Object.fromEntries(fields.map((field) => [field, given[field]]));
}
