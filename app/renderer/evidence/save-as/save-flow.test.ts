/*
 * Runs the whole save flow against a fake host and a fake reason dialog, and checks what the user
 * ends up being told. Each scenario sets the host's answers, the reason given and whether the page
 * is still current; the expected message and number of releases stand beside it. The release count
 * matters because the flow must give its token up once at most, even when a cancel and a failed
 * copy both ask for it.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createSaveFlow, feedback } from './save-flow.ts';

const SAVED = { ok: true, artifactCreated: true, path: 'E:\\a.txt', reviewCopy: true };
const RELEASED = { ok: true, canceled: true };

interface Scenario {
  /** The host's answer to the review copy; an error stands for a lost answer. */
  readonly copy?: object;
  readonly release?: object;
  readonly reason?: string | null;
  readonly cancelsDuringCopy?: boolean;
  readonly isCurrent?: boolean;
}

/** Returns what the user is told, and how often the token was released. */
async function saveForReview(scenario: Scenario): Promise<[string, number]> {
  // A default replaces only `undefined`, so a `reason` of null gets through and stands for a
  // dismissed dialog.
  const { copy = SAVED, release = RELEASED, reason = 'For the lab', isCurrent = true } = scenario;
  let releases = 0;
  // Does nothing until `review` puts the flow's own `onCancel` here.
  let cancel = () => {};
  const api = {
    evidenceSaveAs: async () => ({ ok: false, requiresReview: true, operationToken: 't' }),
    async evidenceCopyForReview() {
      // Cancels before the copy answers, so the release has already been requested when the flow
      // sees the copy's result.
      if (scenario.cancelsDuringCopy) cancel();
      if (copy instanceof Error) throw copy;
      return copy;
    },
    async evidenceCancelReviewCopy() {
      releases++;
      return release;
    },
  };
  const { start } = createSaveFlow({
    api: api as never,
    requireRole: () => true,
    async review(_need, onCancel) {
      cancel = onCancel;
      return reason === null ? null : { reason, close() {} };
    },
  });
  const request = {
    sourcePath: '',
    defaultName: '',
    options: { evidenceId: 1, caseId: 1 },
    isCurrent: () => isCurrent,
  };
  // A thrown error becomes the tone `failure`; `success`, `warning` and `error` can come only from
  // `feedback`.
  const told = await start(request).then(feedback, ({ message }: Error) => ({ tone: 'failure', message }));
  return [told ? `${told.tone}: ${told.message}` : 'nothing', releases];
}

const SCENARIOS: readonly [string, Scenario, RegExp, releases: number][] = [
  ['a saved copy', {}, /^success: Saved review copy: a\.txt$/, 0],
  ['a canceled dialog', { reason: null }, /^nothing/, 1],
  ['another case opened meanwhile', { isCurrent: false }, /^nothing/, 1],
  ['a control character in the reason', { reason: 'a\fb' }, /^failure: Enter a reason/, 1],
  [
    'files left by a cancel',
    { reason: null, release: { cleanupIncomplete: true } },
    /^failure: The copy stopped/,
    1,
  ],
  [
    'an unverified copy',
    { copy: { ...SAVED, ok: false, reason: 'output_unverified' } },
    /^error: .*Do not rely/,
    0,
  ],
  [
    'an expired check',
    { copy: { ok: false, error: 'Gone.' } },
    /^failure: Gone\. Check the selected destination/,
    1,
  ],
  ['a lost answer', { copy: new Error(''), release: SAVED }, /^warning: .*response was interrupted/, 1],
  ['a cancel that comes too late', { cancelsDuringCopy: true, release: SAVED }, /^success/, 1],
  ['a cancel and a lost answer', { cancelsDuringCopy: true, copy: new Error('') }, /^nothing/, 1],
  [
    'a cancel during the copy',
    { cancelsDuringCopy: true, copy: { ok: false, canceled: true, cleanupIncomplete: true } },
    /^warning: The copy was canceled/,
    1,
  ],
];

for (const [name, scenario, message, expectedReleases] of SCENARIOS) {
  test(`what the user is told after ${name}`, async () => {
    const [told, releases] = await saveForReview(scenario);
    assert.match(told, message);
    assert.equal(releases, expectedReleases);
  });
}
