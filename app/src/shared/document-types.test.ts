/*
 * Pins down how document type codes are cleaned and named, and which export folders follow from
 * the configured types. Expected values are written out, so a changed label, folder id or folder
 * order fails here. The last test builds a set of old folder rules and then spoils it in single
 * places, to show how narrowly it is recognised.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  buildDefaultExportFolderRules,
  describeDocumentTypeCode,
  isLegacyDefaultExportFolderRules,
  normalizeDocumentTypeCode,
  normalizeDocumentTypes,
} from './document-types.ts';

test('a code keeps only what a code may hold', () => {
  assert.deepEqual([' v-id 1 ', undefined].map(normalizeDocumentTypeCode), ['V-ID1', '']);
});

test('the first type of a code counts, and a code stands in for a missing name', () => {
  // `a` and `A` are the same code once cleaned, so the later name is lost. The entries without a
  // code are dropped.
  const given = [{ code: 'a' }, { code: 'A', name: 'Later' }, { name: 'No code' }, null];
  assert.deepEqual(normalizeDocumentTypes(given), [{ code: 'A', name: 'A', category: '' }]);
});

test('reports name a type by its own name, if it has one', () => {
  assert.equal(describeDocumentTypeCode('vid'), 'Video (VID)');
  // A name equal to the code isn't repeated as `VID (VID)`.
  assert.equal(describeDocumentTypeCode('vid', [{ code: 'VID', name: 'VID' }]), 'VID');
  assert.equal(describeDocumentTypeCode('gone', []), 'GONE');
  assert.equal(describeDocumentTypeCode(null), '');
});

test('export folders exist for the configured types, and for what no folder took', () => {
  const folders = buildDefaultExportFolderRules([{ code: 'EVD' }, { code: 'LOG' }]);
  assert.deepEqual(
    folders.map(({ id, parentId, accepts }) => [id, parentId, ...accepts]),
    [
      ['r0', null, 'all'],
      ['r_route_evidence', 'r0', 'doc:EVD'],
      ['r_route_logs', 'r0', 'doc:LOG'],
      ['r_route_other', 'r0', 'unmatched'],
    ],
  );
});

test('only the untouched folder rules of earlier versions are recognised', () => {
  // `accepts` defaults to a list with the name. Case, outer spaces and a plain string in place of
  // a list vary on purpose in the rows below, and must not prevent recognition.
  const folder = (id: string, name: string, accepts: unknown = [name]) => ({
    ...{ id, name, accepts, parentId: 'r0', createIfEmpty: false },
  });
  const legacy: object[] = [
    { id: 'r0', name: ' Evidence', accepts: ['all'], createIfEmpty: true },
    folder('r1', 'Images'),
    folder('r2', 'video', 'Video'),
    folder('r2a', 'audio'),
    folder('r3', 'documents'),
    folder('r4', 'spreadsheets'),
    folder('r5', 'other', ['unmatched']),
  ];
  assert.equal(isLegacyDefaultExportFolderRules(legacy), true);
  // `with` returns a changed copy, so `legacy` stays intact for the next row.
  const changed: unknown[] = [
    null,
    [...legacy, folder('r6', 'mine')],
    legacy.with(1, folder('r1', 'Pictures', ['images'])),
    legacy.with(1, folder('r1', 'images', ['images', 'video'])),
    legacy.with(3, { ...legacy[3], createIfEmpty: undefined }),
    legacy.with(4, { ...legacy[4], parentId: 'r1' }),
  ];
  // Comparing whole lists shows by position which case was wrongly recognised.
  assert.deepEqual(
    changed.map(isLegacyDefaultExportFolderRules),
    changed.map(() => false),
  );
});
