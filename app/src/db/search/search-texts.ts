import type { Database } from 'better-sqlite3-multiple-ciphers';
import { withoutNumber } from '../../shared/cases/namesakes.ts';
import {
  type GlobalSearchResult,
  SEARCH_SECTION_LIMIT,
  type SearchSection,
} from '../../shared/search/search-result.ts';
import { searchForm } from '../../shared/text.ts';
import { prepareLoggedCases } from '../logged-cases.ts';
import { readSearchPattern, type SearchPattern } from './search-pattern.ts';
import { prepareSearchSections, type SectionReader } from './search-sections.ts';

type Sections = Readonly<Record<SearchSection, SectionReader>>;

/** The texts of one case in their search form, as UTF-8, each ended by a zero byte. */
interface CaseTexts {
  readonly bytes: Buffer;
  /** For each record in `bytes`: where it ends, its id, and the place of its section. */
  readonly ends: readonly number[];
  readonly ids: readonly number[];
  readonly sections: readonly number[];
}

/** All open cases' texts, kept in memory: to read them from the database takes many times as long as to search them. */
export interface SearchTexts {
  /** Reads the cases that have changed since the last call. `throwIfClosing` is called for each case. */
  update(db: Database, throwIfClosing: () => void): void;
  search(db: Database, query: string, throwIfClosing: () => void): GlobalSearchResult;
}

export function createSearchTexts(): SearchTexts {
  const cases = new Map<number, CaseTexts>();
  /** Undefined until all cases have been read. */
  let lastLogId: number | undefined;
  /** Typing in a statement's draft writes no audit row, but raises its version. */
  let draftVersions: ReadonlyMap<number, number> = new Map();

  function readChanges(db: Database, sections: Sections, throwIfClosing: () => void): void {
    const isOpen = db.prepare<[number], 0 | 1>('SELECT archived = 0 FROM cases WHERE id = ?').pluck();
    const { readNewestLogId, readLoggedSince } = prepareLoggedCases(db);
    const drafts = db
      .prepare<[], [caseId: number, version: number]>(
        "SELECT case_id, sum(edit_version) FROM case_statements WHERE status = 'draft' GROUP BY case_id",
      )
      .raw();

    const existing = new Set(db.prepare<[], number>('SELECT id FROM cases').pluck().all());
    const versions = new Map(drafts.all());
    const edited = [...versions].filter(([id, version]) => draftVersions.get(id) !== version);
    const changed =
      lastLogId === undefined
        ? existing
        : new Set([...readLoggedSince(lastLogId), ...edited.map(([id]) => id)]);
    const logId = readNewestLogId();
    for (const id of cases.keys()) if (!existing.has(id)) cases.delete(id);
    for (const id of changed) {
      throwIfClosing();
      if (isOpen.get(id)) cases.set(id, readCase(id, sections));
      else cases.delete(id);
    }
    lastLogId = logId;
    draftVersions = versions;
  }

  const searchTexts: SearchTexts = {
    update: (db, throwIfClosing) =>
      db.transaction(() => readChanges(db, prepareSearchSections(db), throwIfClosing))(),

    search: (db, query, throwIfClosing) =>
      db.transaction(() => {
        const sections = prepareSearchSections(db);
        const pattern = readSearchPattern(query);
        if (!pattern) return answer(sections, () => [], { total: 0 });

        readChanges(db, sections, throwIfClosing);
        const found = Object.keys(sections).map((): number[] => []);
        for (const texts of cases.values()) {
          throwIfClosing();
          findIn(texts, pattern, found);
        }
        const counts = Object.fromEntries(
          Object.keys(sections).map((section, place) => [section, found[place]?.length ?? 0]),
        );
        const total = found.reduce((sum, ids) => sum + ids.length, 0);
        // Papers say "Unknown Male (no. 16)", but the number is not part of the name.
        const name = withoutNumber(query.trim());
        if (!total && name !== query.trim()) return searchTexts.search(db, name, throwIfClosing);
        return answer(sections, (reader, place) => reader.readHits(newest(found[place] ?? []), pattern), {
          ...counts,
          total,
        });
      })(),
  };
  return searchTexts;
}

const answer = (
  sections: Sections,
  hitsOf: (reader: SectionReader, place: number) => readonly object[],
  counts: GlobalSearchResult['counts'],
): GlobalSearchResult =>
  ({
    ...Object.fromEntries(
      Object.entries(sections).map(([section, reader], place) => [section, hitsOf(reader, place)]),
    ),
    counts,
  }) as GlobalSearchResult;

const newest = (ids: readonly number[]): number[] => [
  ...Float64Array.from(ids).sort().subarray(-SEARCH_SECTION_LIMIT).reverse(),
];

function readCase(caseId: number, readers: Sections): CaseTexts {
  const ends: number[] = [];
  const ids: number[] = [];
  const sections: number[] = [];
  const records: Buffer[] = [];
  let end = 0;
  for (const [section, reader] of Object.values(readers).entries()) {
    for (const [id, ...texts] of reader.readTexts(caseId)) {
      const record = Buffer.from(searchForm(`${texts.join('\0')}\0`));
      records.push(record);
      end += record.length;
      ends.push(end);
      ids.push(id);
      sections.push(section);
    }
  }
  return { bytes: Buffer.concat(records), ends, ids, sections };
}

/** Adds the id of each matching record to the list of its section. */
function findIn({ bytes, ends, ids, sections }: CaseTexts, pattern: SearchPattern, found: number[][]): void {
  let record = 0;
  for (let at = bytes.indexOf(pattern.needle); at >= 0; ) {
    record = recordAt(ends, at, record);
    const isMatch = pattern.isPlain || pattern.find(textAround(bytes, at)) >= 0;
    if (isMatch) found[sections[record] as number]?.push(ids[record] as number);
    // One match is enough for a record. Otherwise go on with its next text.
    const next = isMatch ? (ends[record] as number) : bytes.indexOf(0, at) + 1;
    at = bytes.indexOf(pattern.needle, next);
  }
}

/** The first record from this one on that ends after the place. */
function recordAt(ends: readonly number[], place: number, from: number): number {
  let [low, high] = [from, ends.length - 1];
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((ends[middle] as number) > place) high = middle;
    else low = middle + 1;
  }
  return low;
}

/** The whole text that the place belongs to. */
function textAround(bytes: Buffer, place: number): string {
  const start = place ? bytes.lastIndexOf(0, place - 1) + 1 : 0;
  return bytes.toString('utf8', start, bytes.indexOf(0, place));
}
