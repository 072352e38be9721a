/*
 * Tests how stored classifications and export folder rules are brought into their present form,
 * and when the defaults are added to them or replace them.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEFAULT_EXPORT_FOLDER_RULES } from '../../shared/document-types.ts';
import { normalizeClassificationSettings, normalizeExportFolderRuleSettings } from './taxonomies.ts';

test('stored classifications come first, and the defaults they lack after them', () => {
  // The code ` abc ` is trimmed and upper-cased. `pub` has no label, so its code serves as one,
  // and as the first of its code it keeps out the default PUB with its own label.
  const found = normalizeClassificationSettings([
    { code: ' abc ', label: 'Own' },
    { code: 'pub' },
    { code: '' },
  ]);
  assert.deepEqual(
    found.map(({ code, label }) => `${code} ${label}`),
    ['ABC Own', 'PUB PUB', 'INT Internal', 'CONF Confidential', 'CLASS Classified', 'LEGAL Legal Review'],
  );
});

test('stored export folders take their present form, and the default ones of old the place of none', () => {
  const rule = (id: string, name: string, accepts: unknown, parentId: string | null = 'r0') => ({
    id,
    name,
    parentId,
    accepts,
    createIfEmpty: parentId === null,
  });
  // A rule without a parent is renamed to Files when it is called evidence, whatever the case of
  // its letters. A single text in `accepts` is wrapped in a list, so `doc:VID` becomes
  // `['doc:VID']`.
  assert.deepEqual(
    normalizeExportFolderRuleSettings([rule('x', 'evidence', '', null), rule('y', 'Own', 'doc:VID')]),
    [rule('x', 'Files', ['all'], null), rule('y', 'Own', ['doc:VID'])],
  );
  const old = [
    rule('r0', 'Evidence', 'all', null),
    rule('r1', 'Images', 'images'),
    rule('r2', 'Video', 'video'),
    rule('r2a', 'Audio', 'audio'),
    rule('r3', 'Documents', 'documents'),
    rule('r4', 'Spreadsheets', 'spreadsheets'),
    rule('r5', 'Other', 'unmatched'),
  ];
  for (const stored of [old, [], null]) {
    assert.deepEqual(normalizeExportFolderRuleSettings(stored), DEFAULT_EXPORT_FOLDER_RULES);
  }
});
