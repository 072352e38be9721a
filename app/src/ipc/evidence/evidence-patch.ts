import type { EvidenceColumns } from '../../db/evidence/evidence-records.ts';
import { QelError } from '../../shared/errors.ts';
import { readRecord, sentText } from '../../shared/values/read.ts';

/** The only columns that the page may set. The page may name each by its column or by its field. */
const COLUMNS = new Map(
  Object.entries({
    docType: 'doc_type',
    priorityTag: 'priority_tag',
    classificationCode: 'classification_code',
    exportSelected: 'export_selected',
    eventAt: 'event_at',
  }).flatMap(([field, column]) => [
    [field, column],
    [column, column],
  ]),
);

const SELECTION = new Map<unknown, number>([
  [true, 1],
  [1, 1],
  [false, 0],
  [0, 0],
]);

/** The page's patch by column. One field that the page may not set refuses the whole patch. */
export function sanitizeEvidencePatchForRenderer(patch: unknown): EvidenceColumns {
  const { actor: _addedByTheDoor, ...fields } = readRecord(patch);
  const rejectedFields = Object.keys(fields).filter((key) => !COLUMNS.has(key));
  if (rejectedFields.length) {
    const noun = rejectedFields.length === 1 ? 'field' : 'fields';
    throw invalidPatch(`restricted ${noun}`, rejectedFields);
  }
  return Object.fromEntries(
    Object.entries(fields).map(([key, value]) => [COLUMNS.get(key), storableValue(key, value)]),
  );
}

/** Null keeps the stored value. */
function storableValue(key: string, value: unknown): string | number | null {
  if (value == null) return null;
  const storable = COLUMNS.get(key) === 'export_selected' ? SELECTION.get(value) : sentText(value);
  if (storable == null) throw invalidPatch('an invalid value', [key]);
  return storable;
}

const invalidPatch = (fault: string, rejectedFields: readonly string[]): QelError =>
  new QelError('INVALID_EVIDENCE_PATCH', `Evidence update contains ${fault}: ${rejectedFields.join(', ')}`, {
    rejectedFields,
  });
