import { unsavedOrganisationId } from '../../shared/cases/namesakes.ts';
import type { MergeOutcome } from '../../shared/cases/note-merge.ts';
import { nameOfEmbedded as nameOf } from '../../shared/cases/parties.ts';
import { assertListMayGrow } from '../../shared/values/payload-limits.ts';
import { readList, readRecord, readText } from '../../shared/values/read.ts';
import type { ConcurrentChanges, Conflict } from '../changed-meanwhile.ts';
import { isAsShown, reconcileEdits } from '../concurrent-edits.ts';
import { readJsonList } from '../json-columns.ts';
import { type EmbeddedRecord, identityOf } from './embedded-records.ts';

interface ChangedList extends MergeOutcome {
  readonly entries: readonly EmbeddedRecord[];
}

interface EmbeddedList {
  readonly caseId: number;
  readonly column: 'vehicles_json' | 'orgs_json';
  readonly stored: readonly EmbeddedRecord[];
}

/** The page knows an organisation that has no identity yet by its place in the list. */
const hasKey = (entry: EmbeddedRecord, key: string): boolean =>
  [key, unsavedOrganisationId(Number(key))].includes(identityOf(entry));

/**
 * Returns the whole list after an `EntryChange` from the page. The list is the stored one, not the one that the page has
 * shown, so that changes of other entries never conflict.
 */
export function applyEntryChange(
  { caseId, column, stored }: EmbeddedList,
  given: Readonly<Record<string, unknown>>,
  changedMeanwhile: ConcurrentChanges['changedMeanwhile'],
): ChangedList {
  if (given.add) {
    const entries = [...stored, readRecord(given.add)];
    assertListMayGrow(column === 'orgs_json' ? 'orgs' : 'vehicles', stored, entries);
    return { entries, hasConflict: false };
  }
  const key = readText(given.update ?? given.remove);
  const place = stored.findIndex((entry) => hasKey(entry, key));
  const entry = stored[place];
  const shown = readRecord(given.expected);
  const refusal = (conflicts: string | readonly Conflict[]) =>
    changedMeanwhile(caseId, conflicts, ({ meta }) =>
      readList(meta.changes)
        .map(readRecord)
        .some(({ field, before, after }) => field === column && textIn(before, key) !== textIn(after, key)),
    );

  if (given.remove !== undefined) {
    if (entry && !isAsShown(entry, shown)) throw refusal(`${nameOf(entry) || 'The record'} has changed`);
    return { entries: stored.filter((one) => one !== entry), hasConflict: false };
  }
  if (!entry) throw new Error('Another user has removed this record.');
  const changes = readRecord(given.changes);
  const { edits, hasConflict } = reconcileEdits({ stored: entry, shown, edits: changes, nameOf, refusal });
  return { entries: stored.with(place, { ...entry, ...edits }), hasConflict };
}

/** The entry as an audit row holds it: organisations are logged as JSON text. */
function textIn(logged: unknown, key: string): string | undefined {
  const entries = typeof logged === 'string' ? readJsonList(logged) : readList(logged);
  return JSON.stringify(entries.find((entry) => identityOf(entry) === key));
}
