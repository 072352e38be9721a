/*
 * Describes each kind of party as data: the fields of its form, and how its icon, title and detail
 * line are derived from a record. PARTY_KINDS is keyed by PartyKind, so a kind added to that type
 * doesn't compile until it has an entry here. A record's values are unknown, so the detail lines
 * turn them into texts with readText, directly or through join, and leave out the empty ones. The
 * option lists double as values to compare with: a stored role or device type that no longer
 * matches its option is treated as an unlisted one.
 */
import type { EntityPhotoType } from '../../src/shared/cases/entity-photo.ts';
import { SHORT_NAMES } from '../../src/shared/cases/namesakes.ts';
import { QelTimeFormat } from '../../src/shared/time-format.ts';
import { readText } from '../../src/shared/values/read.ts';

/** The case record's members that list its people and things. */
export type PartyKind = 'people' | 'vehicles' | 'assets' | 'orgs' | 'places' | 'alarms';

/** A record of any of these lists. */
export type Party = Readonly<Record<string, unknown>>;

/** A party's stable key. An organisation that has no id yet is identified by its index. */
export const keyOf = ({ _qelEntityId, id }: Party, index: number): string =>
  String(_qelEntityId ?? id ?? index);

/**
 * Describes one control of a party's form. The form code turns it into elements and later reads
 * the value back under the same key.
 */
export interface PartyField {
  /**
   * Both the name of the member in the record and a part of the control's element id. Renaming it
   * detaches the values already stored under the old name.
   */
  readonly key: string;
  readonly label: string;
  /** A one-line text input by default. `role` is a select with a text field for "Other". */
  readonly control?: 'textarea' | 'amount' | 'datetime-local' | 'checkbox' | 'select' | 'role';
  /**
   * Has no effect on a checkbox or a role, whose controls are built without it.
   */
  readonly placeholder?: string;
  /**
   * Used by `select` and `role` only. Without it, they offer no choices of their own.
   */
  readonly options?: readonly string[];
}

/**
 * What the lists and forms need to know about one kind. The three functions take the whole record,
 * since a title or detail may draw on several members.
 */
interface KindOfParty {
  /** The kind's name in the singular. */
  readonly name: string;
  readonly iconOf: (party: Party) => string;
  readonly titleOf: (party: Party) => string;
  /**
   * May return an empty text when the record has none of the values concerned, whereas titleOf
   * falls back to a text in brackets.
   */
  readonly detailOf: (party: Party) => string;
  /** Set for kinds that can have a reference photo. */
  readonly photoType?: EntityPhotoType;
  readonly fields: readonly PartyField[];
}

/**
 * Serves two purposes: the values are icon names, and the keys, in this order, are the options of
 * the "Device Type" field. A new line here therefore adds a choice to the form as well.
 */
const DEVICE_ICONS: Readonly<Record<string, string>> = {
  'Alarm System': 'shield-halved',
  'Intrusion Alarm': 'shield-halved',
  'Door Contact': 'door-open',
  'Overhead Door': 'warehouse',
  'Fence / Perimeter Sensor': 'border-all',
  Gate: 'door-open',
  Camera: 'video',
  'PTZ Camera': 'video',
  'Body-Worn Camera': 'video',
  'Motion Sensor': 'person-walking',
  'Access Control Reader': 'id-card',
  'Intercom / Call Box': 'phone',
  'Panic Button': 'circle-exclamation',
  'Duress Alarm': 'triangle-exclamation',
  'Smoke Detector': 'fire-extinguisher',
  'Fire Alarm': 'fire',
  'Sprinkler System': 'droplet',
  'Flood Sensor': 'water',
  'Glass Break Sensor': 'circle-xmark',
  'Network Switch': 'network-wired',
  'DVR / NVR': 'hard-drive',
  Other: 'bell',
};

/**
 * "Other" has to stay in this list with exactly this spelling: the role control selects it for a
 * role that isn't listed, and shows the description field only while it is selected.
 */
const ROLES = [
  'Employee',
  'Contractor',
  'Visitor',
  'Suspect',
  'Person of Interest',
  'Victim',
  'Witness',
  'Other',
];

/**
 * Offered through a plain `select`, so "Other" brings up no text field here, unlike the one among
 * the roles.
 */
const RESPONSES = [
  'Monitoring Station Notified',
  'Police Dispatched',
  'Security Dispatched',
  'In-Person Response',
  'Self-Reported',
  'Discovered on Inspection',
  'Remote Access / Video Review',
  'Alarm Reset — No Threat Found',
  'False Alarm',
  'No Response',
  'Escalated to Management',
  'Other',
];

/**
 * One object shared by the fields of all six kinds, so a change here reaches each of their forms.
 */
const NOTES: PartyField = { key: 'notes', label: 'Notes', control: 'textarea' };

/**
 * Empty texts are dropped before joining, so no separator is left dangling: a plate "ABC 123", no
 * colour and the type "SUV" give "ABC 123 · SUV".
 */
const join = (texts: readonly unknown[], separator = ' · '): string =>
  texts.map(readText).filter(Boolean).join(separator);
/**
 * Without a readable value the label goes too, and join then drops the empty text.
 */
const labelled = (label: string, value: unknown): string => (readText(value) ? `${label} ${value}` : '');

export const PARTY_KINDS: Readonly<Record<PartyKind, KindOfParty>> = {
  people: {
    name: 'Person',
    iconOf: () => 'user',
    titleOf: (party) => SHORT_NAMES.people(party) || '(no name)',
    // Shows one of the two: the phone number appears only when there is no role.
    detailOf: ({ role, phone }) => readText(role) || readText(phone),
    photoType: 'person',
    fields: [
      { key: 'firstName', label: 'First Name' },
      { key: 'lastName', label: 'Last Name' },
      { key: 'role', label: 'Role', control: 'role', options: ROLES },
      { key: 'phone', label: 'Phone' },
      { key: 'email', label: 'Email' },
      NOTES,
    ],
  },
  vehicles: {
    name: 'Vehicle',
    iconOf: () => 'car',
    titleOf: (party) => SHORT_NAMES.vehicles(party) || '(no vehicle)',
    detailOf: ({ plate, color, type }) => join([plate, color, type]),
    photoType: 'vehicle',
    fields: [
      { key: 'plate', label: 'Plate #' },
      { key: 'make', label: 'Make' },
      { key: 'model', label: 'Model' },
      { key: 'year', label: 'Year' },
      { key: 'color', label: 'Colour' },
      { key: 'type', label: 'Type', placeholder: 'SUV, Sedan, Truck, Van…' },
      NOTES,
    ],
  },
  assets: {
    name: 'Asset',
    iconOf: () => 'box',
    titleOf: (party) => SHORT_NAMES.assets(party) || '(unnamed asset)',
    // A stolen laptop with the number A7 and no serial or location reads "Stolen · Asset #: A7 ·
    // Laptop". The theft comes first, ahead of whatever else is known.
    detailOf: ({ isStolen, assetNumber, type, serial, location }) =>
      join([
        isStolen ? 'Stolen' : '',
        labelled('Asset #:', assetNumber),
        type,
        labelled('S/N:', serial),
        location,
      ]),
    photoType: 'asset',
    fields: [
      { key: 'name', label: 'Asset Name' },
      { key: 'assetNumber', label: 'Asset #' },
      { key: 'type', label: 'Type', placeholder: 'Camera, Laptop, Badge Reader…' },
      { key: 'serial', label: 'Serial #' },
      { key: 'location', label: 'Location' },
      { key: 'value', label: 'Value ($)', control: 'amount' },
      { key: 'condition', label: 'Condition', placeholder: 'Good, Damaged, Missing…' },
      { key: 'isStolen', label: 'Asset reported stolen', control: 'checkbox' },
      NOTES,
    ],
  },
  orgs: {
    name: 'Organisation',
    iconOf: () => 'building',
    titleOf: (party) => SHORT_NAMES.orgs(party) || '(no name)',
    // The address stands in only when there is no website.
    detailOf: ({ website, address }) => readText(website) || readText(address),
    fields: [
      { key: 'name', label: 'Business Name' },
      { key: 'address', label: 'Address' },
      { key: 'contacts', label: 'Contact Person(s)' },
      { key: 'emails', label: 'Email(s)' },
      { key: 'phone', label: 'Phone' },
      { key: 'website', label: 'Website' },
      NOTES,
    ],
  },
  places: {
    name: 'Place',
    iconOf: () => 'location-dot',
    titleOf: (party) => SHORT_NAMES.places(party) || '(no location)',
    // Uses a comma in place of the usual dot, as in "Ontario, Canada". The city isn't part of this
    // line.
    detailOf: ({ province, country }) => join([province, country], ', '),
    fields: [
      { key: 'street', label: 'Street / Address' },
      { key: 'city', label: 'City' },
      { key: 'province', label: 'Province / State' },
      { key: 'country', label: 'Country' },
      NOTES,
    ],
  },
  alarms: {
    name: 'Alarm / Device',
    // The fallback covers a record without a device type as well as one whose type isn't in the
    // table.
    iconOf: ({ deviceType }) => DEVICE_ICONS[readText(deviceType)] ?? 'bell',
    titleOf: (party) => SHORT_NAMES.alarms(party) || '(unnamed device)',
    detailOf: ({ deviceType, deviceIdentifier, eventAt }) =>
      join([deviceType, deviceIdentifier, QelTimeFormat.formatLocalDateTime(readText(eventAt))]),
    photoType: 'device',
    fields: [
      { key: 'deviceName', label: 'Device / Alarm Name' },
      { key: 'deviceType', label: 'Device Type', control: 'select', options: Object.keys(DEVICE_ICONS) },
      {
        key: 'deviceIdentifier',
        label: 'Device ID / Label',
        placeholder: 'e.g. Camera 112 or Door — Front Entrance AC10',
      },
      { key: 'eventAt', label: 'Event Date & Time', control: 'datetime-local' },
      { key: 'responseType', label: 'Response', control: 'select', options: RESPONSES },
      NOTES,
    ],
  },
};
