/*
 * Checks the small helpers that report exports share: classification labels, evidence order, image
 * detection, flag colours and due dates. They are called with plain values, except for the scope
 * classification, which reads its cases from a real workspace database.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { REPORT_CLASSIFICATION_SLOT } from '../../shared/reports/page-report.ts';
import { openExportWorkspace } from '../outputs/test-export.ts';
import {
  getClassificationDisplay,
  getEvidenceFlagExportStyle,
  isDateOnlyOverdue,
  isImageEvidenceLike,
  sortByEvidenceId,
} from './report-export-primitives.ts';
import { injectReportClassification, resolveCaseScopeClassification } from './report-scope-classification.ts';

test("a classification shows the workspace's label, else the built-in one, else its code", () => {
  const settings = {
    classifications: [
      { code: 'int', label: 'Internal use' },
      { code: 'PUB', label: ' ' },
    ],
  };
  // Codes are trimmed and compared without regard to case, and a blank label counts as none.
  const labels = [' Int', 'pub', 'conf', 'orange', null].map(
    (code) => getClassificationDisplay(code, { settings }).label,
  );
  assert.deepEqual(labels, ['INTERNAL USE', 'PUBLIC', 'CONFIDENTIAL', 'ORANGE', 'INTERNAL']);
});

test('several cases are marked with their one label, archived ones included', (t) => {
  const { db } = openExportWorkspace();
  t.after(() => db.db.close());
  db.db.exec(`INSERT INTO cases (id, case_no, classification_code, archived)
    VALUES (2, 'C-2', 'INT', 0), (3, 'C-3', 'INTERNAL', 0), (4, 'C-4', 'CONF', 1)`);
  // Case 1 comes with the workspace. INT and INTERNAL are different codes with one label, so they
  // don't count as multiple. Of the mixed list only '4' names a case. An empty list gives the
  // default, but undefined means all cases.
  for (const [caseIds, expected] of [
    [[1, 2, 3], 'INTERNAL'],
    [['4', 0, -2, 2.5, 'x', 99], 'CONFIDENTIAL'],
    [[], 'INTERNAL'],
    [[2, 4], 'MULTIPLE CLASSIFICATIONS'],
    [undefined, 'MULTIPLE CLASSIFICATIONS'],
  ]) {
    assert.equal(resolveCaseScopeClassification({ db, caseIds, getClassificationDisplay }), expected);
  }
  // As a plain replacement string, "$&" would insert the matched slot, so it must be taken
  // literally.
  assert.equal(
    injectReportClassification(REPORT_CLASSIFICATION_SLOT.repeat(2), '<$&'),
    '<div class="hdr-classification">&lt;$&amp;</div>'.repeat(2),
  );
});

test('evidence order, images, flags and due dates', () => {
  // An evidenceId of null falls back to id, but 0 doesn't, so that entry stays last with the empty
  // one.
  const entries = [{ evidenceId: 12 }, {}, { evidenceId: 0, id: 1 }, { evidenceId: null, id: 3 }];
  assert.deepEqual(
    sortByEvidenceId(entries).map((entry) => entries.indexOf(entry)),
    [3, 0, 1, 2],
  );
  const files = [
    { mime_type: 'IMAGE/PNG' },
    { storedName: 'a.SVG' },
    { filename: 'scan.PDF', originalName: 'a.png' },
  ];
  assert.deepEqual(files.map(isImageEvidenceLike), [true, true, false]);
  assert.match(getEvidenceFlagExportStyle(' Legal Hold '), /#2563eb22/);
  // Every plain object inherits this name, so a careless lookup would find a function instead of
  // the default colour.
  assert.match(getEvidenceFlagExportStyle('constructor'), /#64748b22/);
  const dues = ['2031-04-05', '2031-04-04', '2031-04-04T23:59', '', 'soon'];
  // Late on April 5 something due that day isn't overdue yet.
  assert.deepEqual(
    dues.map((due) => isDateOnlyOverdue(due, new Date(2031, 3, 5, 23))),
    [false, true, true, false, false],
  );
});
