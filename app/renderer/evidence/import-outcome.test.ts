/*
 * Checks the status and wording that `importOutcomeOf` gives for finished, failed, cancelled and
 * incomplete imports. The cases are a table of partial results with the expected "status: text",
 * run through one loop.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { EvidenceImportResult } from '../../src/shared/evidence/import-result.ts';
import { mutationResult, mutationWarning } from '../../src/shared/mutation-result.ts';
import { importOutcomeOf } from './import-outcome.ts';

test('an import ends as a success only if nothing of it is left undone', () => {
  const added = [{ id: 1, originalName: 'a', storedName: 'a', path: 'a' }];
  // The count of 3 must turn up in the text, whether or not a file was added.
  const warnings = [mutationWarning('source_unavailable', '', { unavailableCount: 3 })];
  const cases: readonly [Partial<EvidenceImportResult>, string][] = [
    [{ added, warnings }, 'success: Imported 1 file; 3 unavailable.'],
    [{ ok: false, warnings }, 'error: No files imported; 3 unavailable.'],
    [{ canceled: true }, 'cancelled: Cancelled.'],
    [{ canceled: true, added, message: 'One was retained.' }, 'error: One was retained.'],
    [
      { canceled: true, cleanupIncomplete: true },
      'error: Import stopped. Some files require review before retrying.',
    ],
    [{ added, cleanupIncomplete: true }, 'error: Imported 1 file. Some work remains incomplete.'],
  ];
  for (const [given, expected] of cases) {
    // A case names just the fields it is about. They are spread last, over a plain result with no
    // added files.
    const { status, text } = importOutcomeOf({ ...mutationResult({}), added: [], ...given }, 'Cancelled.');
    assert.equal(`${status}: ${text}`, expected);
  }
});
