/*
 * Runs the save flow against a scripted host and checks how an attempt ends and what it sends.
 * Each row of the table replaces some steps of one attempt; a step left out gives its usual
 * answer, which is success for the host and giving up for the review. The end and the later
 * requests become a list of strings that one test per row compares. Requests are logged by their
 * key names, which is enough to tell a cancel by token from one by request id.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createSaveFlow, type SaveFlow } from './save-flow.ts';

/**
 * A step receives the running flow, so it can cancel it or start a second attempt in the middle of
 * its own work.
 */
type Step = (flow: SaveFlow) => unknown;
type Script = Partial<Record<'prepare' | 'review' | 'commit' | 'cancel' | 'isCurrent', Step>>;

const PASSED = { operationToken: 'token', requiresException: false };
const FAILED = { ...PASSED, requiresException: true };
const RECORDED = { custodyEventId: 7, integrityWarning: null };
const REASON = { exceptionReason: 'Photo lost', acknowledgeException: true };
const REQUEST = { caseId: 1, evidenceId: 2, facts: { eventType: 'received' }, isCurrent: () => true };

const refuse = (message: string) => () => Promise.reject(new Error(message));
/** The user closes the dialog while the step runs. A failed cancel is that dialog's to report. */
const closing = (step: () => unknown) => async (flow: SaveFlow) => {
  // Waiting for the cancel puts the abort and its request ahead of the step's answer. An error
  // other than 'No cancel' makes the step itself fail.
  await flow.cancel().catch((error) => assert.equal(error.message, 'No cancel'));
  return step();
};

/** Runs one attempt. Returns its event id, null or refusal, and the requests after the preparation. */
async function run(script: Script) {
  const sent: string[] = [];
  const ask = (name: keyof Script, usual: unknown) => async (payload: object) => {
    // Logged before the script answers, so a refused request is in the list too. The keys keep
    // their order, which the expected strings rely on.
    if (name === 'commit' || name === 'cancel') sent.push(`${name} ${Object.keys(payload).join(' ')}`);
    return (script[name] ? script[name](flow) : usual) as never;
  };
  const flow: SaveFlow = createSaveFlow({
    api: {
      evidenceCustodyPrepare: ask('prepare', PASSED),
      evidenceCustodyCommit: ask('commit', RECORDED),
      evidenceCustodyCancel: ask('cancel', { ok: true, canceled: true }),
    },
    reviewException: ask('review', null),
    onPhase: () => undefined,
  });
  // Event 7 without a warning becomes '7', a cancelled attempt stays null, and a refusal becomes
  // its message. Only an explicit false from the script makes the attempt unwanted.
  const outcome = await flow.start({ ...REQUEST, isCurrent: () => script.isCurrent?.(flow) !== false }).then(
    (event) => event && `${event.custodyEventId} ${event.warning ?? ''}`.trim(),
    (error) => error.message,
  );
  // Holds after every kind of end; a flow that stayed busy would refuse all later attempts.
  assert.equal(flow.isBusy(), false);
  return [outcome, ...sent];
}

const [COMMIT, BY_TOKEN, BY_ID] = ['commit operationToken', 'cancel operationToken', 'cancel requestId'];

/**
 * Cancels by request id can appear twice: without a token, the user's cancel and the release after
 * the failure each send one. With a token they share a single request. In the last row the inner
 * start is refused inside prepare, so that refusal also ends the outer attempt.
 */
const ROWS: Record<string, readonly [Script, readonly (string | null)[]]> = {
  'a check that passes commits the token alone': [{}, ['7', COMMIT]],
  'a failed check commits with the reason': [
    { prepare: () => FAILED, review: () => REASON },
    ['7', `${COMMIT} exceptionReason acknowledgeException`],
  ],
  'a declined review releases the token': [{ prepare: () => FAILED }, [null, BY_TOKEN]],
  'closing during the review commits nothing, and releases once': [
    { prepare: () => FAILED, review: closing(() => REASON) },
    [null, BY_TOKEN],
  ],
  'closing during the check hides its refusal': [
    { prepare: closing(refuse('Canceled')) },
    [null, BY_ID, BY_ID],
  ],
  'a token that arrives after the cancel is released': [
    { prepare: closing(() => PASSED) },
    [null, BY_ID, BY_TOKEN],
  ],
  'an attempt that is no longer wanted is released': [{ isCurrent: () => false }, [null, BY_TOKEN]],
  'a refused commit is reported although the release fails': [
    { commit: refuse('Expired'), cancel: refuse('No cancel') },
    ['Expired', COMMIT, BY_TOKEN],
  ],
  "a failed release is reported instead of the user's cancel": [
    { prepare: closing(refuse('Canceled')), cancel: refuse('No cancel') },
    ['No cancel', BY_ID, BY_ID],
  ],
  'closing during a commit that goes through reports the event': [
    { commit: closing(() => RECORDED) },
    ['7', COMMIT, BY_TOKEN],
  ],
  'closing during a commit that the host stops is a cancel': [
    { commit: closing(refuse('Canceled')) },
    [null, COMMIT, BY_TOKEN],
  ],
  'a commit whose answer is lost is confirmed by the release': [
    { commit: () => ({}), cancel: () => ({ ok: true, canceled: false, committed: true, custodyEventId: 7 }) },
    ['7 Custody event recorded, but its response was interrupted. Reload the item.', COMMIT, BY_TOKEN],
  ],
  'a second attempt is refused while one runs': [
    { prepare: (flow) => flow.start(REQUEST) },
    ['A custody event is already being checked. Wait for it to finish.', BY_ID],
  ],
};

for (const [name, [script, expected]] of Object.entries(ROWS)) {
  test(name, async () => assert.deepEqual(await run(script), expected));
}
