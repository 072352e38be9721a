/*
 * Checks how the host's answers to an export become an end state, a toast and a note on omitted
 * maps. The answers are plain objects passed straight to the outcome functions, so neither a host
 * nor a page is needed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type ExportAnswer, packageOutcome, selectionOutcome } from './export-outcomes.ts';

/**
 * The least that counts as a full success. Cases spread it and then add the one thing that spoils
 * or extends it.
 */
const SAVED = { ok: true, artifactCreated: true };

test('only a package that is saved, verified and recorded is told as a success', () => {
  // The photo count is never given directly: `fileCount` 4 with `evidenceFileCount` 1 must be told
  // as 3 photos.
  const cases: [ExportAnswer, end: string, tone?: string, message?: RegExp][] = [
    [{ ...SAVED, zipHash: null }, 'complete', 'success', /^Export package created$/],
    [
      { ...SAVED, evidenceFileCount: 1, physicalFileCount: 2, zipHash: 'ab'.repeat(32), encrypted: true },
      'complete',
      'success',
      /\(1 evidence file · 2 custody media files\) · SHA-256: (ab){6}… · AES-256 encrypted \(extract with 7-Zip\)$/,
    ],
    [
      { ...SAVED, fileCount: 4, evidenceFileCount: 1 },
      'complete',
      'success',
      /\(1 evidence file · 3 photos of people, vehicles and things\)$/,
    ],
    [{ ...SAVED, reason: 'output_unverified' }, 'fail', 'error', /Do not rely on it/],
    [
      { ...SAVED, reason: 'completion_registration_failed', warning: 'x' },
      'fail',
      'warning',
      /not recorded in case/,
    ],
    [{ ...SAVED, cleanupIncomplete: true, warning: 'Left over.' }, 'fail', 'warning', /^Left over\.$/],
    [{ ...SAVED, ok: false, error: 'Disk gone.' }, 'fail', 'warning', /^Disk gone\.$/],
    [{ ...SAVED, canceled: true }, 'fail', 'warning', /^The package was saved\. Verification/],
    [{ ok: false, reason: 'cancelled' }, 'cancel'],
    [{ ok: false, error: 'The fullCaseExport job was canceled.' }, 'cancel'],
    [{ ok: false }, 'fail', 'error', /^Export failed: Unknown error$/],
  ];
  // A case without a message expects an empty one, so a cancellation fails here if it brings any
  // toast.
  for (const [answer, end, tone, message = /^$/] of cases) {
    const outcome = packageOutcome(answer);
    // The answer is given as the assertion's message, so a failure shows which case it was.
    assert.deepEqual([outcome.end, outcome.toast?.[1]], [end, tone], JSON.stringify(answer));
    assert.match(outcome.toast?.[0] ?? '', message);
  }
});

test('a package tells which maps it leaves out', () => {
  // Takes only the text of the omission. It stays undefined when nothing was excluded or when the
  // user hadn't asked for maps.
  const omissionOf = (excluded: readonly unknown[], incidentMap = true) =>
    packageOutcome({
      ...SAVED,
      exportResult: { requestedSections: { incidentMap } },
      incidentMapWorkspaces: { excluded },
    }).omission?.[0];
  assert.deepEqual(
    [omissionOf([]), omissionOf([1], false), omissionOf([1]), omissionOf([1, 2])],
    [
      undefined,
      undefined,
      '1 unlocked or empty Incident Map workspace was excluded from the package.',
      '2 unlocked or empty Incident Map workspaces were excluded from the package.',
    ],
  );
});

test('an unverified ZIP of selected files is an error in its own words', () => {
  const { toast } = selectionOutcome({ ...SAVED, reason: 'output_unverified' }, 2);
  // `String` joins the toast's three parts with commas, so one pattern checks the text, the tone
  // and the duration.
  assert.match(String(toast), /^The ZIP was saved.*Export the files again\.,error,12000$/);
});
