import {
  DRAFT_CONTENT_FIELDS,
  type StatementRecord,
  statementLabel,
} from '../../shared/statements/statement-record.ts';

/** A row of `case_statements`. Each column is a field of `StatementRecord` in snake case. */
export type StatementRow = Readonly<Record<string, string | number | null>>;

export type StatementField = Exclude<keyof StatementRecord, 'statementLabel'>;
export type StatementValues = { readonly [Field in StatementField]?: StatementRecord[Field] };

/** What identifies an attached original. An amendment carries these fields forward. */
const ORIGINAL_FILE_FIELDS = [
  'originalRelativePath',
  'originalName',
  'originalMime',
  'originalSizeBytes',
  'originalSha256',
] as const;

/** The other nullable columns hold text, and read as '' when they are NULL. */
const NULLABLE_NUMBERS = new Set([
  'supersedes_id',
  'original_size_bytes',
  'pdf_size_bytes',
  'signed_copy_size_bytes',
]);

/** The fields of a new draft. An amendment copies only these, so it starts without a PDF or a signature. */
export const NEW_DRAFT_FIELDS = [
  'caseId',
  'statementNumber',
  'revisionNumber',
  'supersedesId',
  'previousPdfSha256',
  'sourceKind',
  ...DRAFT_CONTENT_FIELDS,
  ...ORIGINAL_FILE_FIELDS,
  'recordedAt',
  'createdBy',
  'createdAt',
  'updatedBy',
  'updatedAt',
] as const;

export const columnOf = (field: StatementField): string =>
  field.replace(/[A-Z]/g, (capital) => `_${capital.toLowerCase()}`);

const fieldOf = (column: string): string => column.replace(/_(.)/g, (_, letter) => letter.toUpperCase());

export function mapStatement(row: StatementRow): StatementRecord {
  const fields = Object.entries(row).map(([column, value]) => [
    fieldOf(column),
    NULLABLE_NUMBERS.has(column) ? value : (value ?? ''),
  ]);
  return {
    ...Object.fromEntries(fields),
    statementLabel: statementLabel(row.statement_number),
    signatureStatus: row.signature_status || 'none',
  };
}

/** The values of these fields as they are stored: an empty text is NULL, except for the body. */
export const storedValues = (fields: readonly StatementField[], values: StatementValues) =>
  fields.map((field) => (values[field] === '' && field !== 'bodyHtml' ? null : (values[field] ?? null)));
