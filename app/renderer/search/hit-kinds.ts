/*
 * Turns a hit of any search section into what the user sees: a title, short texts, labelled
 * fields, a longer text and a reference to a photo. The list of results uses the title, meta and
 * detail functions, the preview panes the title, field, text and photo functions, and both reach
 * them through kindOf. The functions here build values; the callers drop empty texts and load
 * photos. entityKeyOf gives a hit the key by which panes, their photos and the active card in the
 * list recognise it.
 */
import type { PhotoReference } from '../../src/shared/cases/entity-photo.ts';
import { withNumber } from '../../src/shared/cases/namesakes.ts';
import type { SearchHits, SearchSection } from '../../src/shared/search/search-result.ts';
import { formatStatementTimestamp } from '../../src/shared/statements/entered-time.ts';
import { revisionLabel } from '../../src/shared/statements/statement-record.ts';
import { QelTimeFormat } from '../../src/shared/time-format.ts';
import { PARTY_KINDS } from '../cases/party-kinds.ts';
import { qelEntityPhotos } from '../evidence/entity-photos.ts';

export type AnyHit = SearchHits[SearchSection];

/** How the hits of one section are shown, in the list and in a pane. Empty texts are left out. */
interface HitKind<Hit> {
  /**
   * Also used in lower case within the list's link, as in "View 7 more people".
   */
  readonly label: string;
  readonly icon: string;
  /**
   * The one text that every kind must give, so most kinds end in a fixed word when the hit's own
   * values are empty.
   */
  readonly titleOf: (hit: Hit) => string;
  /** Stands before the case in the list. */
  readonly metaOf?: (hit: Hit) => readonly string[];
  /**
   * Each text is shortened on its own in the list, so a long one doesn't push out those after it.
   */
  readonly detailOf?: (hit: Hit) => readonly string[];
  /**
   * The pane leaves out a field only when its value is exactly '', so a number 0 would still be
   * shown.
   */
  readonly fieldsOf?: (hit: Hit) => readonly (readonly [label: string, value: string | number])[];
  /**
   * The pane shows the text in full, and leaves out the label too when the text is empty.
   */
  readonly textOf?: (hit: Hit) => readonly [label: string, text: string];
  /** What tells a hit without an id from others of its case. */
  readonly identityOf?: (hit: Hit) => readonly unknown[];
  /**
   * Gives only the reference; panes.ts asks for the photo itself. A kind without this function
   * never shows one.
   */
  readonly photoOf?: (hit: Hit) => PhotoReference;
}

const { people, assets, vehicles, orgs, places, alarms } = PARTY_KINDS;

/**
 * The keys are the values of a note's matchSection, which open-hit.ts also hands on as the name of
 * the tab to show.
 */
const NOTES = { intake: 'Intake', investigation: 'Investigation', conclusion: 'Conclusion' } as const;

/**
 * The text is its own fallback, so a time that can't be formatted is still shown as it was
 * entered.
 */
const timeOf = (text: string): string => QelTimeFormat.formatLocalDateTime(text, { fallback: text });
/**
 * An empty value gives '' and not a bare label, so that the list can drop it: 'S/N ' with 'X12'
 * gives 'S/N X12', with '' it gives ''.
 */
const labelled = (label: string, value: string): string => value && `${label}${value}`;

/** In the order in which they are shown. */
export const HIT_KINDS: { readonly [Section in SearchSection]: HitKind<SearchHits[Section]> } = {
  cases: {
    label: 'Cases',
    icon: 'folder-tree',
    // The dash stands only between two filled parts: '12' and 'Fire' give '12 - Fire', '12' and ''
    // give '12', and two empty ones give 'Case'.
    titleOf: ({ caseNo, title }) => [caseNo, title].filter(Boolean).join(' - ') || 'Case',
    metaOf: ({ status, type, investigator }) => [status, type, investigator],
    detailOf: ({ description }) => [description],
    fieldsOf: ({ status, type, investigator }) => [
      ['Status', status],
      ['Type', type],
      ['Investigator', investigator],
    ],
    textOf: ({ description }) => ['Description', description],
  },
  people: {
    label: 'People',
    icon: 'user',
    // The title comes from the party kind that the case pages use too, and withNumber then gets it
    // with the hit's number. The other party sections do the same.
    titleOf: (hit) => withNumber(people.titleOf({ ...hit }), hit.number),
    detailOf: ({ role, phone, email }) => [role, phone, email],
    fieldsOf: ({ role, phone, email }) => [
      ['Role', role],
      ['Phone', phone],
      ['Email', email],
    ],
    photoOf: (hit) => qelEntityPhotos.reference(hit.caseId, 'person', hit),
  },
  assets: {
    label: 'Assets',
    icon: 'box',
    titleOf: (hit) => withNumber(assets.titleOf({ ...hit }), hit.number),
    detailOf: ({ assetNumber, type, serial, location }) => [
      labelled('#', assetNumber),
      type,
      labelled('S/N ', serial),
      location,
    ],
    fieldsOf: ({ assetNumber, type, serial, location }) => [
      ['Asset #', assetNumber],
      ['Type', type],
      ['Serial', serial],
      ['Location', location],
    ],
    photoOf: (hit) => qelEntityPhotos.reference(hit.caseId, 'asset', hit),
  },
  vehicles: {
    label: 'Vehicles',
    icon: 'car',
    titleOf: (hit) => withNumber(vehicles.titleOf({ ...hit }), hit.number),
    // The texts must be strings, as they are searched for the query and cut; the pane's field
    // below takes the number as it is.
    detailOf: ({ plate, color, type, year }) => [plate, color, type, String(year)],
    fieldsOf: ({ plate, color, type, year }) => [
      ['Plate', plate],
      ['Color', color],
      ['Type', type],
      ['Year', year],
    ],
    // Used when the hit has no id. Two vehicles of one case that agree in all five values get the
    // same key, and so share one pane. Color and type don't count.
    identityOf: ({ name, plate, make, model, year }) => [name, plate, make, model, year],
    photoOf: (hit) => qelEntityPhotos.reference(hit.caseId, 'vehicle', hit),
  },
  orgs: {
    label: 'Orgs',
    icon: 'building',
    titleOf: (hit) => withNumber(orgs.titleOf({ ...hit }), hit.number),
    detailOf: ({ contacts, phone, website }) => [contacts, phone, website],
    fieldsOf: ({ phone, website, contacts }) => [
      ['Phone', phone],
      ['Website', website],
      ['Contact', contacts],
    ],
    identityOf: ({ name, phone, website }) => [name, phone, website],
  },
  places: {
    label: 'Places',
    icon: 'location-dot',
    titleOf: (hit) => withNumber(places.titleOf({ ...hit }), hit.number),
    detailOf: ({ province, country }) => [province, country],
    fieldsOf: ({ street, city, province, country }) => [
      ['Street', street],
      ['City', city],
      ['Province', province],
      ['Country', country],
    ],
  },
  alarms: {
    label: 'Devices',
    icon: 'bell',
    titleOf: (hit) => withNumber(alarms.titleOf({ ...hit }), hit.number),
    detailOf: ({ deviceType, deviceIdentifier, eventAt, responseType }) => [
      deviceType,
      deviceIdentifier,
      timeOf(eventAt),
      responseType,
    ],
    fieldsOf: ({ deviceType, deviceIdentifier, eventAt, responseType }) => [
      ['Device Type', deviceType],
      ['Identifier', deviceIdentifier],
      ['Event', timeOf(eventAt)],
      ['Response', responseType],
    ],
    // The photo kind is 'device' and the label 'Devices', while the section and the party kind are
    // called alarms.
    photoOf: (hit) => qelEntityPhotos.reference(hit.caseId, 'device', hit),
  },
  notes: {
    label: 'Notes',
    icon: 'file-lines',
    // The case's title serves as the note's title, which is why the list and the pane ask caseOf
    // for the number alone.
    titleOf: ({ caseTitle, caseNo }) => caseTitle || caseNo || 'Note',
    metaOf: ({ matchSection }) => [NOTES[matchSection]],
    detailOf: ({ snippet }) => [snippet],
    fieldsOf: ({ matchSection }) => [['Section', NOTES[matchSection]]],
    textOf: ({ snippet }) => ['Content', snippet],
    // The snippet is part of the key, so the same note with another snippet counts as another hit
    // when it has no id.
    identityOf: ({ matchSection, snippet }) => [matchSection, snippet],
  },
  statements: {
    label: 'Statements',
    icon: 'file-signature',
    titleOf: ({ statementLabel, revisionNumber }) => `${statementLabel} ${revisionLabel(revisionNumber)}`,
    metaOf: ({ providerName }) => [providerName],
    detailOf: ({ snippet }) => [snippet],
    // An empty takenAt stays empty and isn't formatted, so the pane leaves out the 'Taken' row.
    fieldsOf: ({ providerName, providerRole, statementForm, status, takenAt }) => [
      ['Provided by', providerName],
      ['Role', providerRole],
      ['Type', statementForm],
      ['Status', status],
      ['Taken', takenAt && formatStatementTimestamp(takenAt)],
    ],
    textOf: ({ snippet }) => ['Statement', snippet],
  },
  files: {
    label: 'Files',
    icon: 'file',
    titleOf: ({ originalName }) => originalName || '(unnamed)',
    detailOf: ({ docType, mimeType, classificationCode }) => [docType, mimeType, classificationCode],
    fieldsOf: ({ docType, mimeType, classificationCode }) => [
      ['Type', docType],
      ['MIME', mimeType],
      ['Classification', classificationCode],
    ],
    // The note of a file is seen only in the pane; for physical evidence the list shows it as
    // well.
    textOf: ({ note }) => ['Note', note],
  },
  physical: {
    label: 'Evidence',
    icon: 'box-archive',
    titleOf: ({ originalName }) => originalName || '(unnamed)',
    detailOf: ({ docType, classificationCode, note }) => [docType, classificationCode, note],
    fieldsOf: ({ docType, classificationCode }) => [
      ['Doc Type', docType],
      ['Classification', classificationCode],
    ],
    textOf: ({ note }) => ['Note', note],
  },
  tasks: {
    label: 'Tasks',
    icon: 'list-check',
    titleOf: ({ title }) => title || 'Tasks',
    metaOf: ({ assignee, status }) => [assignee, status],
    detailOf: ({ priority, dueDate }) => [labelled('Priority: ', priority), labelled('Due: ', dueDate)],
    fieldsOf: ({ status, priority, assignee, dueDate }) => [
      ['Status', status],
      ['Priority', priority],
      ['Assignee', assignee],
      ['Due Date', dueDate],
    ],
  },
  findings: {
    label: 'Findings',
    icon: 'flag',
    titleOf: ({ title }) => title || 'Findings',
    // The list draws each meta text of a finding as a severity badge, so nothing but the severity
    // may stand here. The status is left to the pane.
    metaOf: ({ severity }) => [severity],
    detailOf: ({ description }) => [description],
    fieldsOf: ({ severity, status }) => [
      ['Severity', severity],
      ['Status', status],
    ],
    textOf: ({ description }) => ['Description', description],
  },
  comments: {
    label: 'Comments',
    icon: 'comment',
    titleOf: ({ author }) => author || '(no author)',
    detailOf: ({ body }) => [body],
    textOf: ({ body }) => ['Comment', body],
  },
};

/**
 * Object.keys keeps the order in which the table is written, so moving an entry there moves its
 * filter button and its part of the list. Stored panes are checked against these names too.
 */
export const SECTIONS = Object.keys(HIT_KINDS) as SearchSection[];

/** The section's kind for a hit of that section: the compiler can't tell that the two belong together. */
export const kindOf = (section: SearchSection): HitKind<AnyHit> => HIT_KINDS[section] as HitKind<AnyHit>;

/** Whether a hit already has a pane is decided by this key. */
export function entityKeyOf(section: SearchSection, hit: AnyHit): string {
  // The section is part of the key because ids of different sections may be equal: 'tasks:7' and
  // 'files:7' are two hits.
  if ('id' in hit) return `${section}:${hit.id}`;
  // JSON keeps the parts apart whatever characters they hold, as in ["orgs",3,"Acme","555",""]. A
  // kind without identityOf gets just the section and the case, which is one key for each case.
  return JSON.stringify([section, hit.caseId, ...(kindOf(section).identityOf?.(hit) ?? [])]);
}
