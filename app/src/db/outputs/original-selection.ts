import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { PhotoOwner } from '../../shared/cases/entity-photo.ts';
import { QelError } from '../../shared/errors.ts';
import { exportCapacityError, MAX_EXPORT_ORIGINALS } from '../../shared/outputs/export-capacity.ts';
import { isId } from '../../shared/values/read.ts';
import { validEntityKey } from '../custody/entity-photo-relocations.ts';

/** Whose originals an output shows. A list also sets the order; "all" is in the order of the ids. */
export interface OriginalSelection {
  readonly evidenceIds: 'all' | readonly number[];
  readonly entities: 'all' | readonly Omit<PhotoOwner, 'caseId'>[];
}

type Keys = 'all' | readonly (number | string)[];

export const invalidIdentity = (): QelError =>
  new QelError(
    'REPORT_ORIGINAL_IDENTITY_INVALID',
    'A report original has unsupported stored identity or metadata.',
  );

export const originalsChanged = (): QelError =>
  new QelError('REPORT_ORIGINAL_ASSOCIATION_CHANGED', 'Report originals changed. Reload and try again.');

/** Returns a copy, or throws if the selection is too long or has an invalid or repeated member. */
export function acceptSelection(selection: OriginalSelection): OriginalSelection {
  const ids = selection.evidenceIds === 'all' ? [] : selection.evidenceIds;
  const entities = selection.entities === 'all' ? [] : selection.entities;
  const longest = Math.max(ids.length, entities.length);
  if (longest > MAX_EXPORT_ORIGINALS) throw exportCapacityError(longest, MAX_EXPORT_ORIGINALS);
  const names = [...ids, ...entities.map(({ entityType, entityKey }) => `${entityType}:${entityKey}`)];
  const isValid =
    ids.every(isId) &&
    entities.every(({ entityType, entityKey }) => validEntityKey(entityType, entityKey)) &&
    new Set(names).size === names.length;
  if (!isValid) throw invalidIdentity();
  return structuredClone(selection);
}

/** Runs `source`, a SELECT from one table, for the selected rows of the case. */
export function selectRows<Row extends { readonly id: number }>(
  db: Database,
  source: string,
  caseId: number,
  ids: Keys,
): Row[] {
  const filter = ids === 'all' ? '' : 'AND id IN (SELECT value FROM json_each(:ids))';
  const rows = db
    .prepare<[object], Row>(
      `${source} WHERE case_id = :caseId ${filter} ORDER BY id LIMIT ${MAX_EXPORT_ORIGINALS + 1}`,
    )
    .all({ caseId, ids: JSON.stringify(ids) });
  return inRequestedOrder(rows, ids, ({ id }) => id);
}

/** Throws if a requested row is not among the rows. */
export function inRequestedOrder<Row>(rows: Row[], keys: Keys, keyOf: (row: Row) => unknown): Row[] {
  if (rows.length > MAX_EXPORT_ORIGINALS) throw exportCapacityError();
  if (keys === 'all') return rows;
  const byKey = new Map(rows.map((row) => [keyOf(row), row]));
  return keys.map((key) => {
    const row = byKey.get(key);
    if (!row) throw originalsChanged();
    return row;
  });
}
