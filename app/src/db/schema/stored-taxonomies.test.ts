/*
 * Runs each renewal on sample lists and compares the result with the list expected after the next
 * open. Every row is renewed twice: once from its stored form, and once from the result, which has
 * to come back as the very same list. The set of offered defaults is empty throughout, so no
 * missing default counts as deleted.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import { DEFAULT_DOCUMENT_TYPES } from '../../shared/document-types.ts';
import { DEFAULT_CASE_TYPES } from '../../shared/settings/case-types.ts';
import { DEFAULT_LOCATIONS } from './default-settings.ts';
import { RENEWALS } from './stored-taxonomies.ts';

/**
 * Without a name, the entry repeats its code as its name, which alone doesn't mark a list as a
 * legacy one.
 */
const type = (code: string, name = code, category = 'Other') => ({ code, name, category });
const defaultsBut = (code: string) => DEFAULT_DOCUMENT_TYPES.filter((entry) => entry.code !== code);
/**
 * Relies on "Other" being the last default. From Fraud, Arson, Other it would take "Other" and
 * leave Arson, Fraud, which the next line turns round again and rids of Fraud. `toReversed`
 * copies, so the shared defaults keep their order.
 */
const [other, ...otherCaseTypes] = DEFAULT_CASE_TYPES.toReversed();
const missingCaseTypes = otherCaseTypes.toReversed().filter((name) => name !== 'Fraud');

describe('a stored list at the next open', () => {
  // A list counts as legacy through a legacy name such as "CCTV Footage" for VID, or through a
  // code such as RPT whose name differs from it, but not if it also holds a default that only the
  // current set has, such as EVD.
  const rows: [what: string, key: string, stored: unknown[], renewed: unknown[]][] = [
    [
      'the first document types give way, own ones stay',
      'doc_types',
      [type('RPT'), type('PHOTO'), type('VID', 'CCTV Footage'), type('xyz')],
      [...DEFAULT_DOCUMENT_TYPES, type('xyz')],
    ],
    [
      'an own type takes the place of a default',
      'doc_types',
      [type('AUD', 'Audio Recording'), type('IMG', 'Disk')],
      [...defaultsBut('IMG'), type('IMG', 'Disk')],
    ],
    [
      'own types named like the first ones stay beside current defaults',
      'doc_types',
      [type('EVD', 'Evidence'), type('PHOTO', 'Photo'), type('FILE', 'File')],
      [type('EVD', 'Evidence'), type('PHOTO', 'Photo'), type('FILE', 'File')],
    ],
    [
      'own types named like the first ones stay when every default was deleted',
      'doc_types',
      [type('PHOTO', 'Photo'), type('OTHER', 'Other')],
      [type('PHOTO', 'Photo'), type('OTHER', 'Other')],
    ],
    [
      'a legacy code alone marks the first types',
      'doc_types',
      [type('RPT', 'Report')],
      [...DEFAULT_DOCUMENT_TYPES],
    ],
    [
      'a default renamed to a legacy name stays beside current defaults',
      'doc_types',
      [type('EVD', 'Evidence'), type('VID', 'CCTV Footage')],
      [type('EVD', 'Evidence'), type('VID', 'CCTV Footage')],
    ],
    [
      'a retired default goes, an own type with its code stays',
      'doc_types',
      [...DEFAULT_DOCUMENT_TYPES, type('STM', 'Statement', 'document'), type('REP', 'Repair')],
      [...DEFAULT_DOCUMENT_TYPES, type('REP', 'Repair')],
    ],
    [
      'missing locations follow',
      'locations',
      [{ code: 'ho' }, { code: 'wh' }],
      [{ code: 'ho' }, { code: 'wh' }, ...DEFAULT_LOCATIONS.filter(({ code }) => !/HO|WH/.test(code))],
    ],
    [
      'missing case types come before "Other"',
      'case_types',
      ['Fraud', 'Other', 'Misc'],
      ['Fraud', ...missingCaseTypes, 'Other', 'Misc'],
    ],
    ['"Other" comes last', 'case_types', ['Fraud', 'Misc'], ['Fraud', 'Misc', ...missingCaseTypes, other]],
  ];
  for (const [what, key, stored, renewed] of rows) {
    test(what, () => {
      const renew = RENEWALS[key] ?? assert.fail();
      assert.deepEqual(renew(stored, new Set()), renewed);
      // Compares identity, not content. The migration takes a different list object as a change,
      // so an equal copy would cause a write at every open.
      assert.equal(renew(renewed, new Set()), renewed, 'a current list is the same list');
    });
  }
});
