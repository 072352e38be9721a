/*
 * Turns the link of a map pin into a plain description of the case record behind it: a status, a
 * title, an icon, perhaps a photo, and labelled rows of text. A table holds, for each link type,
 * where the bundle keeps such records and how to title and list them. The lookup normalizes the
 * pin's stored type and id, picks the table entry, finds the record and converts its values to
 * text. Nothing is kept between calls, so the result depends on the pin and the bundle alone.
 */
import type { CaseBundle } from '../../../src/shared/cases/case-bundle.ts';
import { isEntityPhotoType, type PhotoReference } from '../../../src/shared/cases/entity-photo.ts';
import type { MapItem } from '../../../src/shared/cases/map-records.ts';
import { withNumber } from '../../../src/shared/cases/namesakes.ts';
import { getEvidenceCode } from '../../../src/shared/evidence/item-types.ts';
import type { MapLinkType } from '../../../src/shared/maps/map-items.ts';
import { showHiddenControls } from '../../../src/shared/reports/html.ts';
import { QelTimeFormat } from '../../../src/shared/time-format.ts';
import { readId, readList, readText } from '../../../src/shared/values/read.ts';
import { surnameFirst } from '../../cases/case-snapshot.ts';
import { qelEntityPhotos } from '../../evidence/entity-photos.ts';
import { numberRecords } from './link-options.ts';

/** What a pin stands for, ready to be shown. */
export interface RecordReview {
  /**
   * `detail` has text for `unlinked` and `missing` only; a `found` record leaves it empty, and is
   * the only one that can have fields or a photo.
   */
  readonly status: 'unlinked' | 'found' | 'missing';
  readonly kind: string;
  readonly title: string;
  readonly detail: string;
  readonly icon: string;
  readonly photo?: PhotoReference;
  readonly fields: readonly RecordField[];
}

export interface RecordField {
  readonly label: string;
  readonly value: string;
  readonly look?: 'mono' | 'prominent';
}

type Members = Readonly<Record<string, unknown>>;
/**
 * A row before conversion: its value may still be absent or a list. It becomes text only in
 * `reviewLinkedRecord`, which then drops the rows without any.
 */
type Row = readonly [label: string, value: unknown, look?: RecordField['look']];

interface Kind {
  readonly kind: string;
  readonly icon: string;
  /** The member that a link names. */
  readonly key: 'id' | '_qelEntityId';
  readonly records: (bundle: CaseBundle) => readonly object[];
  /** Defaults to the kind. */
  readonly title: (record: Members) => string;
  readonly fields: (record: Members) => readonly Row[];
}

/**
 * Calls itself through `joined` for each entry of a list, so `['a', '', 'b']` becomes `a, b`.
 */
const textOf = (value: unknown): string =>
  Array.isArray(value) ? joined(', ', ...readList(value)) : showHiddenControls(readText(value));
/**
 * Empty parts go before the joining, so a place with only a city and a country gets one comma and
 * no stray ones. With nothing left the result is an empty string, on which the fallbacks for
 * titles rely.
 */
const joined = (separator: string, ...values: readonly unknown[]): string =>
  values.map(textOf).filter(Boolean).join(separator);
const firstOf = (...values: readonly unknown[]): string => values.map(textOf).find(Boolean) ?? '';

const modelOf = ({ year, make, model }: Members): string => joined(' ', year, make, model);
const addressOf = ({ street, city, province, country }: Members): string =>
  joined(', ', street, city, province, country);

/**
 * The compiler demands an entry for each `MapLinkType`, but the members are read by name from
 * untyped records: a misspelt one compiles and merely loses its row.
 */
const KINDS: Readonly<Record<MapLinkType, Kind>> = {
  person: {
    kind: 'Person',
    icon: 'user',
    key: 'id',
    records: (bundle) => bundle.case.people,
    title: surnameFirst,
    fields: ({ role, phone, email, notes }) => [
      ['Role', role],
      ['Phone', phone],
      ['Email', email],
      ['Notes', notes],
    ],
  },
  vehicle: {
    kind: 'Vehicle',
    icon: 'car',
    key: '_qelEntityId',
    records: (bundle) => bundle.case.vehicles,
    // The test is for text, not for being defined, so an empty plate gives way to year, make and
    // model.
    title: (vehicle) => firstOf(vehicle.plate, modelOf(vehicle)),
    fields: (vehicle) => [
      ['Plate', vehicle.plate, 'prominent'],
      ['Vehicle', modelOf(vehicle)],
      ['Colour', vehicle.color],
      ['Type', vehicle.type],
      ['Notes', vehicle.notes],
    ],
  },
  asset: {
    kind: 'Asset',
    icon: 'box',
    key: 'id',
    records: (bundle) => bundle.case.assets,
    title: ({ name, assetNumber }) => firstOf(name, assetNumber),
    fields: ({ assetNumber, type, serial, location, condition, notes }) => [
      ['Asset Number', assetNumber, 'mono'],
      ['Type', type],
      ['Serial Number', serial, 'mono'],
      ['Location', location],
      ['Condition', condition],
      ['Notes', notes],
    ],
  },
  device: {
    kind: 'Device / Alarm',
    icon: 'bell',
    key: 'id',
    records: (bundle) => bundle.case.alarms,
    title: ({ deviceName, deviceIdentifier }) => firstOf(deviceName, deviceIdentifier),
    fields: ({ deviceType, deviceIdentifier, eventAt, responseType, notes }) => [
      ['Type', deviceType],
      ['Device ID', deviceIdentifier, 'mono'],
      ['Event', QelTimeFormat.formatLocalDateTime(readText(eventAt))],
      ['Response', responseType],
      ['Notes', notes],
    ],
  },
  evidence: {
    kind: 'Evidence',
    icon: 'shield',
    key: 'id',
    records: (bundle) => bundle.evidence,
    // The code and the word `Evidence` as last resort keep this title from ever being empty, so
    // the general fallback to the kind does not come into play here.
    title: ({ id, originalName, storedName }) =>
      `${getEvidenceCode({ id: readId(id) })} ${firstOf(originalName, storedName, 'Evidence')}`,
    fields: ({ docType, classificationCode, lastVerifyResult, sha256Hash, note }) => [
      ['Document Type', docType],
      ['Classification', classificationCode],
      ['Integrity Check', lastVerifyResult],
      ['SHA-256', sha256Hash, 'mono'],
      ['Notes', note],
    ],
  },
  place: {
    kind: 'Place',
    icon: 'location-dot',
    key: 'id',
    records: (bundle) => bundle.case.places,
    title: addressOf,
    fields: (place) => [
      ['Address', addressOf(place)],
      ['Notes', place.notes],
    ],
  },
  organization: {
    kind: 'Organization',
    icon: 'building',
    key: '_qelEntityId',
    records: (bundle) => bundle.case.orgs,
    title: ({ name, organization }) => firstOf(name, organization),
    fields: ({ address, contacts, emails, phone, website, notes }) => [
      ['Address', address],
      ['Contact', contacts],
      ['Email', emails],
      ['Phone', phone],
      ['Website', website],
      ['Notes', notes],
    ],
  },
};

/** As older versions stored them. */
const OLD_TYPES: Readonly<Record<string, MapLinkType>> = { alarm: 'device', org: 'organization' };

/** The record that a pin stands for, as it is in the case now. */
export function reviewLinkedRecord(pin: MapItem, bundle: CaseBundle): RecordReview {
  const stored = pin.linkedEntityType.trim();
  const type = OLD_TYPES[stored] ?? stored;
  const id = pin.linkedEntityId.trim();
  // Ids and types are trimmed above, so one made of blanks alone also counts as no link.
  if (!type || !id) {
    return {
      status: 'unlinked',
      kind: 'Incident Map Pin',
      title: 'No case record linked',
      detail: 'Unlock the Incident Map to link this pin.',
      icon: 'link-slash',
      fields: [],
    };
  }
  // `type` is still any stored text, and the cast holds only after this check. Looking at own
  // properties keeps inherited names such as `toString` from passing as a kind.
  const kind = Object.hasOwn(KINDS, type) ? KINDS[type as MapLinkType] : undefined;
  const records = (kind?.records(bundle) ?? []) as readonly Members[];
  // The pin holds the id as text, so the record's own is read as text too. Which member is
  // compared depends on the kind.
  const record = records.find((one) => kind && readText(one[kind.key]) === id);
  // An unknown type has no records to search and ends here as well. The label kept on the pin is
  // then the best name there is.
  if (!kind || !record) {
    return {
      status: 'missing',
      kind: 'Linked record unavailable',
      title: textOf(pin.linkedEntityLabel) || 'Linked case record',
      detail: 'This linked record is no longer available in the current case.',
      icon: 'triangle-exclamation',
      fields: [],
    };
  }
  // The numbers are in the order of `records`, so the position of the record picks its own; pass
  // the whole list, unfiltered.
  const number = numberRecords(type as MapLinkType, records)[records.indexOf(record)];
  // Spreading `false` adds nothing, so `photo` is absent unless the record has one and its type
  // allows it. Rows are filtered after conversion, so that an empty list disappears together with
  // its label.
  return {
    status: 'found',
    kind: kind.kind,
    title: withNumber(kind.title(record) || kind.kind, number),
    detail: '',
    icon: kind.icon,
    ...(record.hasPhoto === true &&
      isEntityPhotoType(type) && { photo: qelEntityPhotos.reference(bundle.case.id, type, record) }),
    fields: kind
      .fields(record)
      .map(([label, value, look]) => ({ label, value: textOf(value), ...(look && { look }) }))
      .filter(({ value }) => value),
  };
}
