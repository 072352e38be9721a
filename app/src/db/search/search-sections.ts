/*
 * Gives each section of the search two functions on one database: readTexts lists what can be
 * searched in a case, and readHits turns the ids of matching texts into hits to show. The matching
 * between the two is up to the caller. Most sections are described as pieces of SQL and share one
 * reader. Vehicles, organisations and notes have no row id to return, so they go by the id of
 * their case, and readHits applies the pattern again to learn what matched there. Wrappers around
 * the readers then number namesakes and shorten statements.
 */
import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { NamedList } from '../../shared/cases/namesakes.ts';
import {
  type NoteSection,
  SEARCH_SECTION_LIMIT,
  type SearchHit,
  type SearchHits,
  type SearchSection,
} from '../../shared/search/search-result.ts';
import { statementLabel } from '../../shared/statements/statement-record.ts';
import { excerptAt, searchForm, wordsOfHtml } from '../../shared/text.ts';
import { readText } from '../../shared/values/read.ts';
import { type EmbeddedRecord, isEmbeddedRecord, nameOldTexts } from '../cases/embedded-records.ts';
import { createNumberReader } from '../cases/record-numbers.ts';
import { readJsonList } from '../json-columns.ts';
import type { SearchPattern } from './search-pattern.ts';

/** What one section of the search reads from the database. */
export interface SectionReader<Hit = SearchHit> {
  /** Of each record in the case: its id, or that of the case where it has none, and the texts to search. */
  readTexts(caseId: number): Iterable<readonly [id: number, ...texts: unknown[]]>;
  /** The hits behind those ids, which come newest first. */
  readHits(ids: readonly number[], pattern: SearchPattern): readonly Hit[];
}

/**
 * What a section's hits have beyond the members common to all hits.
 */
type OwnMembers<Section extends SearchSection> = Exclude<keyof SearchHits[Section], keyof SearchHit>;

/** A section whose records are the rows of a table. */
interface TableSection<Section extends SearchSection> {
  /**
   * The pieces of this interface are pasted into SQL as they are, so they must be constants of the
   * code and never come from input.
   */
  readonly from: string;
  readonly where?: string;
  /**
   * The column with the id of the case, if it isn't case_id. In the table of cases that is the
   * row's own id.
   */
  readonly caseId?: string;
  /** The columns to search, beginning with those that a hit shows, under the names that it gives them. */
  readonly searched: string;
  /**
   * The SQL expression behind each member of a hit. The type demands one for every member but the
   * id, which the reader selects itself.
   */
  readonly members: { readonly [Member in Exclude<OwnMembers<Section>, 'id'>]: string };
}

/**
 * The left join keeps evidence without a note. Both tables are read by bare column names, so a
 * column that they share, such as a second id, would make the queries ambiguous.
 */
const EVIDENCE = 'evidence LEFT JOIN evidence_notes ON evidence_notes.evidence_id = evidence.id';
const EVIDENCE_TEXTS = 'original_name, doc_type, classification_code, note';
const EVIDENCE_MEMBERS = {
  originalName: 'original_name',
  docType: 'doc_type',
  classificationCode: 'classification_code',
  note: 'note',
} as const;

/**
 * Sections that can't be described as a table whose rows have their own id, and so have readers of
 * their own.
 */
type EmbeddedSection = 'vehicles' | 'orgs' | 'notes';

/**
 * People are searched by first and last name joined with a space, so that "ada lee" finds Ada Lee
 * although two columns hold the name. A statement's revision of 0 or null is shown as 1. Its
 * snippet is at first the whole HTML body, which statementReader shortens.
 */
const TABLE_SECTIONS: {
  readonly [Section in Exclude<SearchSection, EmbeddedSection>]: TableSection<Section>;
} = {
  cases: {
    from: 'cases',
    caseId: 'id',
    searched: 'title, case_no, description, investigator, police_ref, legal_ref, complaint_ref, other_ref',
    members: {
      title: 'title',
      description: 'description',
      investigator: 'investigator',
      status: 'status',
      type: 'type',
    },
  },
  people: {
    from: 'case_people',
    searched: `coalesce(first_name, '') || ' ' || coalesce(last_name, ''), role, phone, email, notes`,
    members: {
      firstName: 'first_name',
      lastName: 'last_name',
      role: 'role',
      phone: 'phone',
      email: 'email',
    },
  },
  assets: {
    from: 'case_assets',
    searched: 'name, asset_number, serial, type, location, notes',
    members: {
      name: 'name',
      assetNumber: 'asset_number',
      type: 'type',
      serial: 'serial',
      location: 'location',
    },
  },
  places: {
    from: 'case_places',
    searched: 'street, city, province, country, notes',
    members: { street: 'street', city: 'city', province: 'province', country: 'country' },
  },
  alarms: {
    from: 'case_alarms',
    searched: 'device_name, device_type, device_identifier, notes',
    members: {
      deviceName: 'device_name',
      deviceType: 'device_type',
      deviceIdentifier: 'device_identifier',
      eventAt: 'event_at',
      responseType: 'response_type',
    },
  },
  statements: {
    from: 'case_statements',
    searched: 'body_html, provider_name, provider_role, statement_form, title, original_name',
    members: {
      statementLabel: 'statement_number',
      revisionNumber: 'coalesce(nullif(revision_number, 0), 1)',
      status: 'status',
      providerName: 'provider_name',
      providerRole: 'provider_role',
      statementForm: 'statement_form',
      title: 'title',
      takenAt: 'taken_at',
      snippet: 'body_html',
    },
  },
  files: {
    from: EVIDENCE,
    where: "item_type IN ('file', 'evidence_file')",
    searched: EVIDENCE_TEXTS,
    members: { ...EVIDENCE_MEMBERS, itemType: 'item_type', mimeType: 'mime_type' },
  },
  physical: {
    from: EVIDENCE,
    where: "item_type = 'physical'",
    searched: EVIDENCE_TEXTS,
    members: EVIDENCE_MEMBERS,
  },
  tasks: {
    from: 'tasks',
    searched: 'title, assignee',
    members: {
      title: 'title',
      status: 'status',
      priority: 'priority',
      assignee: 'assignee',
      dueDate: 'due_date',
    },
  },
  findings: {
    from: 'findings',
    searched: 'title, description',
    members: { title: 'title', description: 'description', severity: 'severity', status: 'status' },
  },
  comments: {
    from: 'comments',
    searched: 'body, author',
    members: { body: 'body', author: 'author', context: 'context' },
  },
};

/**
 * Prepares the statements once, so the result can serve many searches, but only as long as this
 * connection stays open.
 */
export function prepareSearchSections(db: Database): {
  readonly [Section in SearchSection]: SectionReader<SearchHits[Section]>;
} {
  const caseOf = db.prepare<[caseId: number], SearchHit>(
    `SELECT id AS caseId, coalesce(case_no, '') AS caseNo, coalesce(title, '') AS caseTitle
     FROM cases WHERE id = ?`,
  );
  // Puts the number and title of the case into a hit. The hit's own members come last and win
  // where both have one.
  const withCase = <Hit>(caseId: number, hit: Hit) => ({ ...(caseOf.get(caseId) as SearchHit), ...hit });

  function tableReader<Section extends keyof typeof TABLE_SECTIONS>(
    section: Section,
  ): SectionReader<SearchHits[Section]> {
    // Without a condition of its own, a section takes all rows of the case.
    const { from, where = 'TRUE', caseId = 'case_id', searched, members } = TABLE_SECTIONS[section];
    const texts = db
      .prepare<[number], [number, ...unknown[]]>(
        `SELECT id, ${searched} FROM ${from} WHERE ${caseId} = ? AND ${where}`,
      )
      .raw();
    // Null becomes an empty text, so a hit has no null members. The list is pasted into the SQL
    // below as an array, which puts the commas between its items.
    const columns = Object.entries(members).map(([name, column]) => `coalesce(${column}, '') AS ${name}`);
    // This needn't repeat the section's condition, because the ids come from readTexts, which has
    // applied it.
    const hit = db.prepare<[number], SearchHits[Section]>(
      `SELECT id, ${caseId} AS caseId, ${columns} FROM ${from} WHERE id = ?`,
    );
    return {
      readTexts: (id) => texts.all(id),
      // One query for each id keeps the order of the ids, newest first. An id whose row has since
      // been deleted gives no hit instead of an error.
      readHits: (ids) => ids.flatMap((id) => hit.all(id)).map((found) => withCase(found.caseId, found)),
    };
  }

  /** Vehicles and organisations are records in a list inside the case's row. */
  function listReader<Hit>(
    column: 'vehicles_json' | 'orgs_json',
    textsOf: (record: EmbeddedRecord) => readonly string[],
    toHit: (record: EmbeddedRecord) => Omit<Hit, keyof SearchHit>,
  ): SectionReader<Hit & SearchHit> {
    const list = db
      .prepare<[caseId: number], string | null>(`SELECT ${column} FROM cases WHERE id = ?`)
      .pluck();
    // Reads the list afresh on each call. A case without a list, or one that no longer exists, is
    // passed on as null. Entries that aren't records are dropped, but only after nameOldTexts has
    // had its turn with them.
    const recordsOf = (caseId: number) =>
      nameOldTexts(readJsonList(list.get(caseId) ?? null)).filter(isEmbeddedRecord);
    return {
      // Every record of a case goes under the same id, so a case with two matching vehicles comes
      // back twice in the ids.
      readTexts: (caseId) => recordsOf(caseId).map((record) => [caseId, ...textsOf(record)] as const),
      // Ids 5, 5, 3 become the cases 5 and 3, still newest first, and each list is then filtered
      // once. Without the set, both matching records of case 5 would appear twice. One case can
      // hold any number of records, hence the limit at the end.
      readHits: (ids, { find }) =>
        [...new Set(ids)]
          .flatMap((caseId) =>
            recordsOf(caseId)
              .filter((record) => textsOf(record).some((text) => find(searchForm(text)) >= 0))
              .map((record) => withCase(caseId, toHit(record)) as Hit & SearchHit),
          )
          .slice(0, SEARCH_SECTION_LIMIT),
    };
  }

  const readNumbers = createNumberReader(db);
  /** Numbers the hits that have namesakes in their case. */
  const numbered = <Hit extends SearchHit & { readonly id?: number; readonly _qelEntityId?: string }>(
    list: NamedList,
    { readTexts, readHits }: SectionReader<Hit>,
  ): SectionReader<Hit> => ({
    readTexts,
    // The numbers of a case are read once per call, however many hits it has. They aren't kept for
    // the next call, as names may have changed by then.
    readHits(ids, pattern) {
      const known = new Map<number, ReadonlyMap<string, string>>();
      return readHits(ids, pattern).map((hit) => {
        const numbers = known.get(hit.caseId) ?? readNumbers(list, hit.caseId);
        known.set(hit.caseId, numbers);
        // Records from a list are known by their _qelEntityId, rows of a table by their id. The
        // map has texts as keys, so a numeric id must be converted.
        const number = numbers.get(String(hit._qelEntityId ?? hit.id));
        return number ? { ...hit, number } : hit;
      });
    },
  });

  function notesReader(): SectionReader<SearchHits['notes']> {
    const stored = db.prepare<[caseId: number], Record<NoteSection, string | null>>(
      'SELECT intake, investigation, conclusion FROM case_notes WHERE case_id = ?',
    );
    // The order of these members matters: readHits below quotes the first section that matches.
    const notesOf = (caseId: number) =>
      stored.all(caseId).map(({ intake, investigation, conclusion }) => ({
        intake: wordsOfHtml(intake ?? ''),
        investigation: wordsOfHtml(investigation ?? ''),
        conclusion: wordsOfHtml(conclusion ?? ''),
      }));
    return {
      // Each section is a text of its own, so a match can't begin in the intake and end in the
      // conclusion.
      readTexts: (caseId) => notesOf(caseId).map((found) => [caseId, ...Object.values(found)] as const),
      readHits: (ids, { find }) =>
        ids.flatMap((caseId) =>
          notesOf(caseId).map((found) => {
            const sections = Object.keys(found) as NoteSection[];
            // Matching happens in the search form of the words, while the excerpt is cut from the
            // words as they were written.
            const placeIn = (section: NoteSection) => find(searchForm(found[section]));
            // Falls back to the intake when nothing matches any longer, as when the notes have
            // changed since their texts were read.
            const matchSection = sections.find((section) => placeIn(section) >= 0) ?? 'intake';
            const snippet = excerptAt(found[matchSection], placeIn(matchSection), MAX_NOTE);
            return withCase(caseId, { matchSection, snippet });
          }),
        ),
    };
  }

  return {
    cases: tableReader('cases'),
    people: numbered('people', tableReader('people')),
    assets: numbered('assets', tableReader('assets')),
    vehicles: numbered('vehicles', listReader('vehicles_json', vehicleTexts, vehicleHit)),
    orgs: numbered(
      'orgs',
      listReader('orgs_json', (org) => [searchedJson(org)], orgHit),
    ),
    places: numbered('places', tableReader('places')),
    alarms: numbered('alarms', tableReader('alarms')),
    notes: notesReader(),
    statements: statementReader(tableReader('statements')),
    files: tableReader('files'),
    physical: tableReader('physical'),
    tasks: tableReader('tasks'),
    findings: tableReader('findings'),
    comments: tableReader('comments'),
  };
}

/** More than anyone reads beside a list. A hundred whole statements would take longer than the search. */
const MAX_STATEMENT = 1000;
/**
 * In characters, as for statements, but short: a note is only quoted around the hit.
 */
const MAX_NOTE = 120;

/** The body, which is stored as HTML, comes first among the searched texts. */
const statementReader = ({
  readTexts,
  readHits,
}: SectionReader<SearchHits['statements']>): SectionReader<SearchHits['statements']> => ({
  // Takes the id and the body off the front of each row, so body_html must stay the first of the
  // searched columns. Unconverted, a query such as "div" would find the tags.
  readTexts: (caseId) =>
    [...readTexts(caseId)].map(([id, body, ...texts]) => [id, wordsOfHtml(String(body)), ...texts] as const),
  readHits: (ids, pattern) =>
    readHits(ids, pattern).map((hit) => {
      const body = wordsOfHtml(hit.snippet);
      // The place is -1 when the match is in another column, such as the title or the provider's
      // name.
      const snippet = excerptAt(body, pattern.find(searchForm(body)), MAX_STATEMENT);
      return { ...hit, statementLabel: statementLabel(hit.statementLabel), snippet };
    }),
});

/** The record's JSON without its photo, in whose characters any short word can be found, and without its identity. */
const searchedJson = (record: EmbeddedRecord): string =>
  JSON.stringify(record, (name, value) =>
    name === '_qelEntityId' || name === 'photo' || name.startsWith('photoOriginal') ? undefined : value,
  );

/**
 * In the JSON, quotes and a member name stand between make and model, so "bmw x5" is found only in
 * the second text. The JSON also contains the member names, which makes "make" a query that finds
 * vehicles.
 */
const vehicleTexts = (vehicle: EmbeddedRecord) => [
  searchedJson(vehicle),
  `${readText(vehicle.make)} ${readText(vehicle.model)}`.trim(),
];

/**
 * Takes the plate from reg where plate is empty. A year stored as a number stays one.
 */
const vehicleHit = (vehicle: EmbeddedRecord): Omit<SearchHits['vehicles'], keyof SearchHit> => ({
  _qelEntityId: readText(vehicle._qelEntityId),
  name: readText(vehicle.name),
  make: readText(vehicle.make),
  model: readText(vehicle.model),
  plate: readText(vehicle.plate) || readText(vehicle.reg),
  color: readText(vehicle.color),
  type: readText(vehicle.type),
  year: typeof vehicle.year === 'number' ? vehicle.year : readText(vehicle.year),
});

/**
 * The name may be stored as name, title or label, and the first that isn't empty counts. Likewise
 * contacts comes before contact.
 */
const orgHit = (org: EmbeddedRecord): Omit<SearchHits['orgs'], keyof SearchHit> => ({
  _qelEntityId: readText(org._qelEntityId),
  name: readText(org.name) || readText(org.title) || readText(org.label),
  phone: readText(org.phone),
  website: readText(org.website),
  contacts: readText(org.contacts) || readText(org.contact),
});
