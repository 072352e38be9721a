import type { EntityPhotoType } from '../../../shared/cases/entity-photo.ts';
import { inBrackets, type NamedList, numberParties, SHORT_NAMES } from '../../../shared/cases/namesakes.ts';
import { entityPhotoArtifactId } from '../../../shared/outputs/original-check.ts';
import { type Content, type Html, html, joinHtml } from '../../../shared/reports/html.ts';
import { formatCurrency } from '../../../shared/reports/loss-impact-summary.ts';
import { typedTimeOf } from '../../../shared/time-format.ts';
import { isRecord, readText } from '../../../shared/values/read.ts';
import { circle } from '../audit-event-icons.ts';
import { fmtDateTime, line, listSection, plainText, section, type Tone } from './report-blocks.ts';
import type { Report } from './report-types.ts';

/** Reads one field of a party as text. Vehicles and organisations are stored as JSON and may hold anything. */
type Field = (name: string) => string;

interface PartyKind {
  readonly list: NamedList;
  readonly tone: Tone;
  /** An outline on a 24 by 24 grid. Emoji print as boxes where the system has no font for them. */
  readonly icon: string;
  readonly photo?: { readonly type: EntityPhotoType; readonly keyField: string };
  /** The title of a card whose record has no name. */
  readonly unnamed: string;
  readonly lines: (field: Field) => Content;
}

const CLOCK = `${circle(12, 12, 9)}M12 7v5l3 2`;

const buildIcon = (path: string): Html =>
  html`<svg class="icon" viewBox="0 0 24 24" aria-hidden="true"><path d="${path}"/></svg>`;

/** The values that aren't empty, joined; '' if all are. */
const joined = (separator: string, ...values: Content[]): Content =>
  values.some(Boolean) ? joinHtml(values, separator) : '';

const labelled = (label: string, value: string): Content => value && html`${label}: ${value}`;
const notesOf = (field: Field): Content => plainText(field('notes'), 'aside');
const assetValue = (field: Field): number => Number.parseFloat(field('value')) || 0;

const PERSON: PartyKind = {
  list: 'people',
  tone: 'blue',
  icon: `${circle(12, 8, 4)}M4 21a8 6 0 0 1 16 0`,
  photo: { type: 'person', keyField: 'id' },
  unnamed: '(no name)',
  lines: (field) => [
    line(field('role'), 'toned blue'),
    line(joined(' - ', field('phone'), field('email'))),
    notesOf(field),
  ],
};

const VEHICLE: PartyKind = {
  list: 'vehicles',
  tone: 'green',
  icon: 'M3 17v-5l2.5-6h13l2.5 6v5zM3 12h18M6 17v2.5M18 17v2.5M6.5 14.5h1M16.5 14.5h1',
  photo: { type: 'vehicle', keyField: '_qelEntityId' },
  unnamed: '(vehicle)',
  lines: (field) => [line(joined(' - ', ...['plate', 'color', 'type', 'year'].map(field))), notesOf(field)],
};

const ORGANISATION: PartyKind = {
  list: 'orgs',
  tone: 'violet',
  icon: 'M5 21V3h14v18M3 21h18M9 7h1M14 7h1M9 11h1M14 11h1M10 21v-5h4v5',
  unnamed: '(org)',
  lines: (field) => [
    line(field('address')),
    line(joined(' - ', ...['contacts', 'emails', 'phone'].map(field))),
    line(field('website'), 'toned blue'),
    notesOf(field),
  ],
};

const PLACE: PartyKind = {
  list: 'places',
  tone: 'red',
  icon: `M12 21c-4-4-7-7.5-7-11a7 7 0 0 1 14 0c0 3.5-3 7-7 11z${circle(12, 10, 2.5)}`,
  unnamed: '',
  lines: (field) => [line(joined(', ', field('province'), field('country'))), notesOf(field)],
};

const DEVICE: PartyKind = {
  list: 'alarms',
  tone: 'pink',
  icon: 'M4 17.5h16l-2-3V10a6 6 0 0 0-12 0v4.5zM10 20.5h4',
  photo: { type: 'device', keyField: 'id' },
  unnamed: '(device)',
  lines: (field) => [
    line(field('deviceType'), 'toned pink'),
    line(labelled('ID', field('deviceIdentifier'))),
    line(field('eventAt') && html`${buildIcon(CLOCK)} ${fmtDateTime(field('eventAt'))}`),
    line(labelled('Response', field('responseType'))),
    notesOf(field),
  ],
};

const ASSET: PartyKind = {
  list: 'assets',
  tone: 'amber',
  icon: 'M12 3l8 4.5v9L12 21l-8-4.5v-9zM4 7.5l8 4.5 8-4.5M12 12v9',
  photo: { type: 'asset', keyField: 'id' },
  unnamed: '(unnamed)',
  lines: (field) => [
    line(
      joined(
        ' - ',
        labelled('Asset #', field('assetNumber')),
        field('type'),
        labelled('S/N', field('serial')),
        field('location'),
      ),
    ),
    line(field('value') && `Value: ${formatCurrency(assetValue(field))}`, 'toned red'),
    line(field('isStolen') === 'true' && 'Stolen', 'toned red strong'),
    line(labelled('Condition', field('condition'))),
    notesOf(field),
  ],
};

/** Fields of each party beside its own: what it is called, and what tells it from its namesakes. */
const [NAME, NUMBER] = ['recordName', 'recordNumber'];

export function buildPartySections(report: Report): Content {
  const { people, vehicles, orgs, places, alarms, assets } = report.bundle.case;
  const list = (title: string, kind: PartyKind, parties: readonly unknown[]) =>
    listSection(title, fieldsOf(kind, parties), (field) => buildCard(report, kind, field), {
      layout: 'parties',
    });
  // An alarm without a readable time comes last. Typed times are compared in UTC, where clocks skip no hour.
  const timeOf = (eventAt: string) =>
    Date.parse(typedTimeOf(eventAt) ? `${eventAt}Z` : eventAt) || Number.MAX_SAFE_INTEGER;
  const alarmsInOrder = [...alarms].sort((one, other) => timeOf(one.eventAt) - timeOf(other.eventAt));
  const assetFields = fieldsOf(ASSET, assets);
  const total = assetFields.reduce((sum, field) => sum + assetValue(field), 0);
  return [
    list('People Involved', PERSON, people),
    list('Vehicles', VEHICLE, vehicles),
    list('Organisations', ORGANISATION, orgs),
    list('Places', PLACE, places),
    list('Alarms & Security Devices', DEVICE, alarmsInOrder),
    assets.length > 0 &&
      section(
        html`Assets (${assets.length})${total > 0 && html` <span class="total">Total: ${formatCurrency(total)}</span>`}`,
        html`<div class="parties">${assetFields.map((field) => buildCard(report, ASSET, field))}</div>`,
      ),
  ];
}

function fieldsOf({ list }: PartyKind, given: readonly unknown[]): Field[] {
  const parties = given.filter(isRecord);
  const numbers = numberParties(list, parties);
  return parties.map((party, place) => {
    const record = { ...party, [NAME]: SHORT_NAMES[list](party), [NUMBER]: numbers[place] };
    return (name) => readText(record[name]);
  });
}

function buildCard({ options, admitPreview }: Report, kind: PartyKind, field: Field): Html {
  const artifactId = kind.photo && entityPhotoArtifactId(kind.photo.type, field(kind.photo.keyField));
  const photo = artifactId && admitPreview(artifactId, options.entityPhotos?.get(artifactId), field('photo'));
  const picture = photo
    ? html`<img class="tile" src="${photo}" alt="Reference photo">`
    : html`<div class="tile ${kind.tone}">${buildIcon(kind.icon)}</div>`;
  return html`<div class="card party">${picture}<div>${line(joined(' ', field(NAME) || kind.unnamed, inBrackets(field(NUMBER))), 'name')}${kind.lines(field)}</div></div>`;
}
