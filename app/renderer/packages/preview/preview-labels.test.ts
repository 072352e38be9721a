/*
 * Checks the preview's label helpers with small tables of inputs and expected results: file types,
 * activity badges, the parts of a package that damaged items hold up, and file addresses. The
 * cases are chosen where two rules compete, so the order of the tests inside the helpers is what
 * they mostly pin down.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { cocBadgeCls, cocBadgeLabel, evTypeInfo, fileUrlOf, partsStoppedBy } from './preview-labels.ts';

test('a file is typed by its MIME type or extension, else by its document type', () => {
  // An SVG is an image by its MIME type alone, as its extension isn't among the known ones;
  // without that type the document type is shown. "CSV" needs the extension, so a bare "log" of
  // type text/csv is a "Sheet".
  const cases = [
    ['scan.SVG', 'image/svg+xml', '', 'Image'],
    ['logo.svg', '', 'PHO', 'PHO'],
    ['gate.MKV', '', '', 'Video'],
    ['log.csv', '', '', 'CSV'],
    ['log', 'text/csv', '', 'Sheet'],
    ['letter', '', '', 'Doc'],
  ] as const;
  for (const [originalName, mimeType, docType, label] of cases) {
    assert.equal(evTypeInfo({ storedName: '', originalName, mimeType, docType }).label, label);
  }
});

test("an activity row's colour follows the whole row, its label a warning's level or the message", () => {
  // Colour and label may differ: "Task deleted" is coloured as a warning but labelled INFO, since
  // no label rule mentions deletion.
  const cases = [
    ['Audit', 'Case opened', 'audit', 'INFO'],
    ['Info', 'Task deleted', 'warn', 'INFO'],
    ['Info', 'Export verified', 'audit', 'EXPORT'],
    ['Audit', 'Integrity mismatch', 'warn', 'WARN'],
    ['Warning', 'Original not found: gate.mp4', 'warn', 'WARN'],
    ['Error', 'Finding added (Critical): Gate open', 'warn', 'ERROR'],
  ] as const;
  for (const [level, message, ...expected] of cases) {
    assert.deepEqual([cocBadgeCls(`${level} ${message}`), cocBadgeLabel(level, message)], expected);
  }
});

test('a damaged file stops the parts of a package that hold or show it', () => {
  // The two types cover different parts, so the third check shows their union in the package's
  // order.
  const [file, evidence] = [{ itemType: 'file' }, { itemType: 'evidence_file' }];
  assert.equal(partsStoppedBy([file]), 'Files and Incident Report');
  assert.equal(partsStoppedBy([evidence]), 'Evidence + COC');
  assert.equal(partsStoppedBy([file, evidence]), 'Files, Evidence + COC and Incident Report');
});

test('a Windows path becomes a file address that keeps "#" and "%"', () => {
  // The drive letter gets a leading slash, and the "%" is encoded once, to "%25", and not again
  // when "#" becomes "%23".
  assert.equal(fileUrlOf('C:\\Cases\\door #2 5%.jpg'), 'file:///C:/Cases/door%20%232%205%25.jpg');
});
