/*
 * Holds the values that a case database starts with, one entry per settings key. During migration,
 * each key without a row is inserted with its value as JSON text, so the values have to survive
 * `JSON.stringify`. That step leaves existing rows alone. The locations have a second use: they
 * are also compared with lists that are already stored, to add the missing ones.
 */
import { DEFAULT_DOCUMENT_TYPES } from '../../shared/document-types.ts';
import { DEFAULT_CASE_NUMBERING_SETTINGS } from '../../shared/settings/case-numbering.ts';
import { DEFAULT_CASE_TYPES } from '../../shared/settings/case-types.ts';
import { DEFAULT_FILE_NAMING_SETTINGS } from '../../shared/settings/file-naming.ts';
import { DEFAULT_STORAGE_SETTINGS } from '../../shared/settings/storage-settings.ts';

/**
 * Only a database without a `classifications` row gets these. The key has no renewal, so an entry
 * added here doesn't reach lists that are already stored.
 */
export const DEFAULT_CLASSIFICATIONS = [
  { label: 'Public', code: 'PUB', desc: 'Public information' },
  { label: 'Internal', code: 'INT', desc: 'Internal only' },
  { label: 'Confidential', code: 'CONF', desc: 'Confidential' },
  { label: 'Classified', code: 'CLASS', desc: 'Classified information' },
  { label: 'Legal Review', code: 'LEGAL', desc: 'Pending legal review' },
] as const;

/**
 * Codes have to be upper case, because stored codes are upper-cased before the comparison: a
 * stored `ho` counts as `HO`. Changing a code here appends it as a new entry to stored lists,
 * beside the one with the old code.
 */
export const DEFAULT_LOCATIONS = [
  { code: 'HO', name: 'Head Office', region: '' },
  { code: 'BR1', name: 'Branch 1', region: '' },
  { code: 'RS', name: 'Remote Site', region: '' },
  { code: 'SR', name: 'Server Room', region: '' },
  { code: 'WH', name: 'Warehouse', region: '' },
  { code: 'IT', name: 'IT Department', region: '' },
  { code: 'PKG', name: 'Parking', region: '' },
  { code: 'REC', name: 'Reception', region: '' },
  { code: 'OTH', name: 'Other', region: '' },
] as const;

/** The year is stored only with a number that somebody has chosen. */
const { nextSeqYear, ...caseNumbering } = DEFAULT_CASE_NUMBERING_SETTINGS;

/** The settings that a database gets when it has no row for their key, in this order. */
export const DEFAULT_SETTINGS = {
  storage: DEFAULT_STORAGE_SETTINGS,
  case_numbering: caseNumbering,
  file_naming: DEFAULT_FILE_NAMING_SETTINGS,
  locations: DEFAULT_LOCATIONS,
  doc_types: DEFAULT_DOCUMENT_TYPES,
  priority_tags: [
    { label: 'Critical', code: 'CRIT', color: 'red' },
    { label: 'High', code: 'HIGH', color: 'amber' },
    { label: 'Medium', code: 'MED', color: 'blue' },
    { label: 'Low', code: 'LOW', color: 'gray' },
  ],
  classifications: DEFAULT_CLASSIFICATIONS,
  updates: {
    autoCheck: true,
    channel: 'stable',
    lastCheckedAt: null,
    lastResultState: 'idle',
    lastResultMessage: null,
    latestVersion: null,
    latestPublishedAt: null,
    checkedVersion: null,
    checkedPlatform: null,
    checkedChannel: null,
  },
  investigators: [],
  teams: [],
  user_investigator_links: {},
  case_types: DEFAULT_CASE_TYPES,
  statuses: ['Active', 'In Review', 'On Hold', 'Intake', 'Closed'],
} as const;
