/*
 * Draws the people, vehicles, organisations, places, devices and assets of a case as one section
 * of cards per kind. A table of descriptions says for each kind which title, tone and lines its
 * cards have; the builder walks that table, skips empty lists and hands the cards to a growing
 * list. Photos aren't loaded while a card is built: the card only carries attributes that refer to
 * its photo, and showPhotos sets the loading going once cards are in the page.
 */
import type { CaseBundleCase } from '../../../src/shared/cases/case-bundle.ts';
import { numberParties, SHORT_NAMES, withNumber } from '../../../src/shared/cases/namesakes.ts';
import { formatCurrency } from '../../../src/shared/reports/loss-impact-summary.ts';
import { QelTimeFormat } from '../../../src/shared/time-format.ts';
import { readText } from '../../../src/shared/values/read.ts';
import { PARTY_KINDS, type Party, type PartyKind } from '../../cases/party-kinds.ts';
import { qelEntityPhotos } from '../../evidence/entity-photos.ts';
import { el, icon, make } from '../../page/elements.ts';
import { growingList, joinTexts, section } from './page-parts.ts';

interface PartySection {
  readonly kind: PartyKind;
  readonly title: string;
  readonly tone: string;
  /** The title of a card whose record has no name. */
  readonly unnamed: string;
  /** The lines below the title. Empty lines are left out. */
  readonly linesOf: (party: Party) => readonly unknown[];
}

/**
 * An empty value gives an empty string and not a bare label, so the line is dropped later.
 */
const labelled = (label: string, value: unknown): string => readText(value) && `${label}: ${readText(value)}`;
/**
 * Text that doesn't start with a number counts as 0, because a single NaN would spoil the whole
 * asset total.
 */
const amountOf = (value: unknown): number => Number.parseFloat(readText(value)) || 0;

/**
 * The order here is the order on the page. Each kind is also the key of the list in the case
 * record and of its entries in PARTY_KINDS and SHORT_NAMES.
 */
const SECTIONS: readonly PartySection[] = [
  {
    kind: 'people',
    title: 'People Involved',
    tone: 'tone-court',
    unnamed: '(no name)',
    linesOf: ({ role, phone, email, notes }) => [role, joinTexts([phone, email]), notes],
  },
  {
    kind: 'vehicles',
    title: 'Vehicles',
    tone: 'tone-success',
    unnamed: '(vehicle)',
    linesOf: ({ plate, color, type, year, notes }) => [joinTexts([plate, color, type, year]), notes],
  },
  {
    kind: 'orgs',
    title: 'Organisations',
    tone: 'tone-warning',
    unnamed: '(org)',
    linesOf: ({ address, contacts, emails, phone, website, notes }) => [
      address,
      joinTexts([contacts, emails, phone]),
      website,
      notes,
    ],
  },
  {
    kind: 'places',
    title: 'Places',
    tone: 'tone-danger',
    unnamed: '',
    linesOf: ({ province, country, notes }) => [joinTexts([province, country], ', '), notes],
  },
  {
    kind: 'alarms',
    title: 'Alarms & Security Devices',
    tone: 'tone-danger',
    unnamed: '(device)',
    // A time that can't be formatted is shown as it was entered, so the information isn't lost.
    linesOf: ({ deviceIdentifier, deviceType, eventAt, responseType, notes }) => [
      deviceType,
      labelled('ID', deviceIdentifier),
      QelTimeFormat.formatLocalDateTime(readText(eventAt), { fallback: '' }) || eventAt,
      labelled('Response', responseType),
      notes,
    ],
  },
  {
    kind: 'assets',
    title: 'Assets',
    tone: 'tone-info',
    unnamed: '(unnamed)',
    // The value line depends on there being text, not on the amount: an entered "0" is shown, an
    // empty value is not.
    linesOf: ({ assetNumber, type, serial, location, value, isStolen, condition, notes }) => [
      joinTexts([labelled('Asset #', assetNumber), type, labelled('S/N', serial), location]),
      readText(value) && `Value: ${formatCurrency(amountOf(value))}`,
      isStolen ? 'Stolen' : '',
      labelled('Condition', condition),
      notes,
    ],
  },
];

/** Loads the photos of the parties that are in view. */
export const showPhotos = (record: CaseBundleCase): void => qelEntityPhotos.watch(el('exp-report'), record);

/** One section for each list of people and things that isn't empty. */
export function buildPartySections(record: CaseBundleCase): HTMLElement[] {
  // Values of "100", "" and "abc" add up to 100. The total is shown only when it is above zero.
  const assetTotal = record.assets.reduce((sum, { value }) => sum + amountOf(value), 0);
  return SECTIONS.filter(({ kind }) => record[kind].length).map((one) => {
    const { kind, title } = one;
    const parties: readonly object[] = record[kind];
    // Runs parallel to the parties, so both are read by the same index. That index also goes into
    // the photo reference, which is why the list must not be filtered or sorted on the way.
    const numbers = numberParties(kind, parties);
    // Cards that are drawn later, as the user scrolls, need their photos too, so the photos are
    // looked at again after each batch.
    const cards = growingList(
      make('ul', { class: 'exp-parties' }),
      parties,
      (party, index) => card(one, { ...party }, record.id, index, numbers[index]),
      () => showPhotos(record),
    );
    const hint = kind === 'assets' && assetTotal > 0 ? `Total: ${formatCurrency(assetTotal)}` : '';
    return section({ symbol: PARTY_KINDS[kind].iconOf({}), title, count: parties.length, hint }, cards);
  });
}

function card(
  { kind, tone, unnamed, linesOf }: PartySection,
  party: Party,
  caseId: number,
  index: number,
  number: string | undefined,
): HTMLElement {
  const { iconOf, photoType } = PARTY_KINDS[kind];
  // Needs a photo type for the kind and a photo on the record; alarms are excluded whatever their
  // record says.
  const hasPhoto = photoType && party.hasPhoto && kind !== 'alarms';
  // Without a photo nothing is added and the icon stands alone.
  const photo = hasPhoto
    ? qelEntityPhotos.attributes(qelEntityPhotos.reference(caseId, photoType, party, index))
    : {};
  const title = withNumber(SHORT_NAMES[kind](party) || unnamed, number);
  // Each line is turned into text before the filter, so empty and missing fields leave no blank
  // paragraph.
  const lines = [title, ...linesOf(party).map(readText)].filter(Boolean);
  return make(
    'li',
    {},
    make('span', { class: `exp-photo ${tone}`, ...photo }, icon(iconOf(party))),
    make('div', {}, ...lines.map((line) => make('p', {}, line))),
  );
}
