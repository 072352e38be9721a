/*
 * Describes the five editable lists as data, so that the same pane, dialog and usage code can
 * serve them all. Each stored list has its own shape: plain strings for case types, records with
 * differing member names for the others. A taxonomy's read turns a stored value into the common
 * Entry, and its write turns an Entry back into the stored shape. In between, other code needs
 * only the columns and fields declared here, which refer to the parts of an Entry.
 */
import { readRecord, readText } from '../../../src/shared/values/read.ts';
import { normalizeLocationEntry } from '../settings-options.ts';
import type { SettingsTabId } from '../settings-tabs.ts';

/** An entry of any of the five lists. A part that its list doesn't have is ''. */
export interface Entry {
  readonly name: string;
  readonly code: string;
  /** The region, category, colour or description. */
  readonly detail: string;
}

export interface Field {
  readonly part: keyof Entry;
  readonly label: string;
  readonly placeholder?: string;
  /** Makes the field a select: the label of each value. */
  readonly choices?: Readonly<Record<string, string>>;
}

/** What tells one list from the others. */
export interface Taxonomy {
  /**
   * Names the stored setting, and also selects the rule by which usage is counted, so a new key
   * needs a rule in usage-counts.ts too.
   */
  readonly key: 'case_types' | 'locations' | 'doc_types' | 'priority_tags' | 'classifications';
  readonly tab: SettingsTabId;
  readonly listId: string;
  /** One entry, as dialog titles name it. */
  readonly noun: string;
  readonly addAction: string;
  readonly addLabel: string;
  readonly emptyText: string;
  /**
   * Pairs of a header and the part shown below it, in display order. The same part can carry
   * different headers: detail is Region in one list and Colour in another.
   */
  readonly columns: readonly (readonly [header: string, part: keyof Entry])[];
  readonly usageHeader: string;
  readonly fields: readonly Field[];
  /** Returns null for a stored value that is no entry. */
  read(stored: unknown): Entry | null;
  /**
   * Must produce a value that read accepts again, under the same member names, or a saved entry
   * would vanish from its list.
   */
  write(entry: Entry): unknown;
}

/**
 * Each word becomes both the value and the label of a choice in the document type's select.
 */
const CATEGORIES = 'Evidence Video Document Image Spreadsheet Audio Legal Log Other'.split(' ');

export const PRIORITY_COLOURS = {
  red: 'Red — Critical',
  amber: 'Amber — High',
  yellow: 'Yellow — Medium',
  muted: 'Grey — Low',
  accent: 'Blue — Info',
} as const;

/** The default tags use older names for two of the colours. */
const currentColourName = (colour: string): string =>
  colour === 'blue' ? 'accent' : colour === 'gray' ? 'muted' : colour;

/** Reads an entry stored as a record, given the members that hold its name and its detail. */
const recordReader =
  (nameMember: string, detailMember: string, defaultDetail = ''): Taxonomy['read'] =>
  (stored) => {
    // A name or a code alone is enough for an entry; only a value with neither is rejected as
    // null. The default detail fills in for an empty one but never makes an entry by itself. With
    // the tag reader, a record holding just the code CRIT becomes an entry with an empty name, the
    // code CRIT and the detail accent.
    const given = readRecord(stored);
    const [name, code] = [readText(given[nameMember]), readText(given.code)];
    return name || code ? { name, code, detail: readText(given[detailMember]) || defaultDetail } : null;
  };

export const CASE_TYPES: Taxonomy = {
  key: 'case_types',
  tab: 'case-types',
  listId: 'case-type-list',
  noun: 'Case Type',
  addAction: 'case-type-add',
  addLabel: 'Add Type',
  emptyText: 'No case types defined. Click "Add Type" to create one.',
  columns: [['Name', 'name']],
  usageHeader: 'Cases',
  fields: [{ part: 'name', label: 'Type Name', placeholder: 'e.g. Workplace Incident' }],
  // Case types are stored as bare text, so code and detail are always empty here, and text that
  // reads as empty is no entry.
  read: (stored) => (readText(stored) ? { name: readText(stored), code: '', detail: '' } : null),
  write: ({ name }) => name,
};

export const LOCATIONS: Taxonomy = {
  key: 'locations',
  tab: 'locations',
  listId: 'loc-list',
  noun: 'Location',
  addAction: 'open-add-location-modal',
  addLabel: 'Add',
  emptyText: 'No locations defined. Click "Add Location" to create one.',
  columns: [
    ['Code', 'code'],
    ['Name', 'name'],
    ['Region', 'detail'],
  ],
  usageHeader: 'Cases',
  fields: [
    { part: 'code', label: 'Code', placeholder: 'e.g. BR3' },
    { part: 'name', label: 'Name', placeholder: 'e.g. Branch 3' },
    { part: 'detail', label: 'Region', placeholder: 'e.g. Surrey' },
  ],
  // The normalizer decides whether the value is a location at all, and a null from it is passed
  // on. The region is read separately from the stored value and added as the detail.
  read(stored) {
    const location = normalizeLocationEntry(stored);
    return location && { ...location, detail: readText(readRecord(stored).region) };
  },
  write: ({ code, name, detail }) => ({ code, name, region: detail }),
};

export const DOC_TYPES: Taxonomy = {
  key: 'doc_types',
  tab: 'doc-types',
  listId: 'doc-type-list',
  noun: 'Document Type',
  addAction: 'doc-type-add',
  addLabel: 'Add Type',
  emptyText: 'No document types defined. Click "Add Type" to create one.',
  columns: [
    ['Code', 'code'],
    ['Name', 'name'],
    ['Category', 'detail'],
  ],
  usageHeader: 'Files',
  fields: [
    { part: 'name', label: 'Type Name', placeholder: 'e.g. Evidence' },
    { part: 'detail', label: 'Category', choices: Object.fromEntries(CATEGORIES.map((one) => [one, one])) },
  ],
  read: recordReader('name', 'category'),
  // An entry without a category is stored under Other. Reading applies no such default, so a
  // stored record that lacks a category still shows an empty one.
  write: ({ code, name, detail }) => ({ code, name, category: detail || 'Other' }),
};

/**
 * A tag stored without a colour is read as accent, which is one of the values the colour select
 * offers.
 */
const readTag = recordReader('label', 'color', 'accent');

export const PRIORITY_TAGS: Taxonomy = {
  key: 'priority_tags',
  tab: 'priority-tags',
  listId: 'priority-tag-list',
  noun: 'Priority Tag',
  addAction: 'priority-tag-add',
  addLabel: 'Add Tag',
  emptyText: 'No priority tags defined. Click "Add Tag" to create one.',
  columns: [
    ['Label', 'name'],
    ['Code', 'code'],
    ['Colour', 'detail'],
  ],
  usageHeader: 'Uses',
  fields: [
    { part: 'name', label: 'Label', placeholder: 'e.g. Critical' },
    { part: 'code', label: 'Code (filename)', placeholder: 'e.g. CRIT' },
    { part: 'detail', label: 'Colour', choices: PRIORITY_COLOURS },
  ],
  read(stored) {
    const tag = readTag(stored);
    // Renaming while reading lets the select find the colour among its choices, which hold only
    // the current names. A tag stored with gray is read as muted, and writing that entry back
    // stores muted. Unknown colours pass through unchanged.
    return tag && { ...tag, detail: currentColourName(tag.detail) };
  },
  // The common name and detail go back under the members that readTag looks for, label and color.
  write: ({ code, name, detail }) => ({ label: name, code, color: detail }),
};

export const CLASSIFICATIONS: Taxonomy = {
  key: 'classifications',
  tab: 'classifications',
  listId: 'classification-list',
  noun: 'Classification',
  addAction: 'classification-add',
  addLabel: 'Add Level',
  emptyText: 'No classifications defined. Click "Add Level" to create one.',
  columns: [
    ['Label', 'name'],
    ['Code', 'code'],
    ['Description', 'detail'],
  ],
  usageHeader: 'Uses',
  fields: [
    { part: 'name', label: 'Label', placeholder: 'e.g. Confidential' },
    { part: 'code', label: 'Code (filename)', placeholder: 'e.g. CONF' },
    { part: 'detail', label: 'Description', placeholder: 'e.g. Restricted to authorised personnel only' },
  ],
  read: recordReader('label', 'desc'),
  write: ({ code, name, detail }) => ({ label: name, code, desc: detail }),
};

/**
 * Whatever is to appear as a pane must be in this list, since the panes are built by walking
 * through it.
 */
export const TAXONOMIES = [CASE_TYPES, LOCATIONS, DOC_TYPES, PRIORITY_TAGS, CLASSIFICATIONS] as const;
