/*
 * Drives the autosave against a fake host, with setTimeout under the test's control. Each test
 * queues drafts, lets a pause or a flush send them, and compares what reached the host and what
 * was reported as failed. The refusals, the session and the events belong to the modules and not
 * to one autosave, so a test that leaves a refused draft behind can change what hasRefusedEdits
 * tells a later one.
 */
import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import { setImmediate as turn } from 'node:timers/promises';
import type { SignedIn } from '../../src/shared/channels/access.ts';
import { caseNotFound } from '../../src/shared/errors.ts';
import { createAutosave, dropAllDrafts, GIVEN_UP, hasRefusedEdits, onSavedAfterAll } from './autosave.ts';
import { forgetSession, holdSession, publishSession } from './session.ts';

/** A fake host that stores, refuses or delays a save, as the test chooses. */
function startAutosave(t: TestContext) {
  // Only setTimeout is faked, so the typing pause and the retry move with tick. setImmediate stays
  // real and lets promises settle.
  t.mock.timers.enable({ apis: ['setTimeout'] });
  const sent: [caseId: number, text: string][] = [];
  const failures: unknown[] = [];
  const host: { answer: (text: string) => Promise<unknown> } = { answer: async () => {} };
  const autosave = createAutosave<string>({
    what: 'notes',
    pauseMs: 5,
    save(caseId, text) {
      sent.push([caseId, text]);
      return host.answer(text);
    },
    onFailed: (error) => failures.push(error),
  });
  // tick starts the save but doesn't wait for it, so one turn of the event loop lets the promise
  // chain finish before the test looks at the result.
  async function pause() {
    t.mock.timers.tick(5);
    await turn();
  }
  return { autosave, sent, failures, host, pause };
}

test('a pause sends the last draft once, to the case it was typed in', async (t) => {
  const { autosave, sent, pause } = startAutosave(t);
  autosave.queue(1, 'a');
  autosave.queue(1, 'ab');
  autosave.queue(2, 'other');
  await pause();
  assert.deepEqual(sent, [
    [1, 'ab'],
    [2, 'other'],
  ]);
  // With no draft left, flush sends nothing and still reports that all are stored.
  assert.equal(await autosave.flush(), true);
  assert.equal(sent.length, 2);
});

test('a refused draft stays until it is stored, and is not called stored when it is given up', async (t) => {
  const { autosave, sent, failures, host } = startAutosave(t);
  const refuse = async () => {
    throw new Error('busy');
  };
  let savedAfterAll = 0;
  // The event is shared by all autosaves; it must fire for a draft that was refused and then
  // stored, not for one that was given up.
  onSavedAfterAll(() => {
    savedAfterAll += 1;
  });
  host.answer = refuse;
  autosave.queue(1, 'of a removed file');
  await autosave.flush();
  // Resolving with GIVEN_UP removes the draft and its refusal like a stored one, so flush returns
  // true, but the counter has to stay at 0.
  host.answer = async () => GIVEN_UP;
  assert.deepEqual([await autosave.flush(), autosave.draftOf(1), savedAfterAll], [true, undefined, 0]);
  failures.length = 0;

  host.answer = refuse;
  autosave.queue(1, 'kept');
  assert.equal(await autosave.flush(), false);
  assert.equal(failures.length, 1);
  assert.equal(autosave.draftOf(1), 'kept');

  host.answer = async () => {};
  assert.equal(await autosave.flush(), true);
  assert.deepEqual(sent.at(-1), [1, 'kept']);
  assert.deepEqual([autosave.draftOf(1), savedAfterAll], [undefined, 1]);
});

test('what is typed during a save is saved after it', async (t) => {
  const { autosave, sent, host } = startAutosave(t);
  // flush walks the live map, and queue moves the key to its end, so the same flush still reaches
  // the second text. The finished save deletes its draft only if that is still the current one,
  // which keeps "second".
  host.answer = async (text) => {
    if (text === 'first') autosave.queue(1, 'second');
  };
  autosave.queue(1, 'first');
  assert.equal(await autosave.flush(), true);
  assert.deepEqual(
    sent.map(([, text]) => text),
    ['first', 'second'],
  );
});

// Unlike flush, a pause sends a copy of the drafts taken when its save begins. Of the three texts
// typed meanwhile only "typed 2" is left in the map by the next pause, so two saves are sent and
// not four.
test('text typed during a save is saved at the next pause', async (t) => {
  const { autosave, sent, host, pause } = startAutosave(t);
  host.answer = async (text) => {
    for (let key = 0; text === 'first' && key < 3; key += 1) {
      autosave.queue(1, `typed ${key}`);
      await null;
    }
  };
  autosave.queue(1, 'first');
  await pause();
  assert.equal(sent.length, 1);
  await pause();
  assert.deepEqual(sent, [
    [1, 'first'],
    [1, 'typed 2'],
  ]);
});

test('nothing of an ended session is sent or told later', async (t) => {
  const { autosave, sent, failures, host } = startAutosave(t);
  // Replaced by the reject function of the running save, so that the test can let it fail after
  // the session has ended.
  let refuse = (_error: Error) => {};
  host.answer = () =>
    new Promise((_resolve, reject) => {
      refuse = reject;
    });
  autosave.queue(1, 'old');
  autosave.queue(2, 'old too');
  const saving = autosave.flush();
  // Saves are chained with then, so the first one starts a microtask after flush is called.
  // Without this wait the session would end before anything was sent.
  await Promise.resolve();
  forgetSession();
  refuse(new Error('Not authenticated'));
  await saving;
  // The failure came after the drafts map had been replaced, so the loop stopped without a report
  // and without sending the second draft. This flush sees the new, empty map.
  assert.equal(await autosave.flush(), true);
  assert.deepEqual([sent.length, failures.length], [1, 0]);
});

test('drafts of replaced records are dropped, refused ones too', async (t) => {
  const { autosave, sent, host } = startAutosave(t);
  host.answer = async () => {
    throw new Error('busy');
  };
  autosave.queue(1, 'refused');
  await autosave.flush();
  autosave.queue(2, 'waiting');
  assert.ok(hasRefusedEdits());
  dropAllDrafts();
  // Long enough for both the 5 ms pause of the waiting draft and the ten-second retry of the
  // refused one; neither may send anything.
  t.mock.timers.tick(15_000);
  await turn();
  assert.deepEqual([hasRefusedEdits(), autosave.waiting(), sent.length], [false, [], 1]);
});

/**
 * Ends the current session first, so that drafts are set aside before the new session either takes
 * them back or finds them dropped.
 */
function signIn(username: string): void {
  forgetSession();
  holdSession({ token: username, session: { username } } as SignedIn);
  publishSession();
}

test('a refused draft is retried without a new message, after a lock too, but never for another user', async (t) => {
  // Covers the 5 ms pause as well as the ten-second retry. The next retry is scheduled only once
  // the promises have settled after the tick, so one call makes one attempt at most.
  const waitForRetry = async () => {
    t.mock.timers.tick(15_000);
    await new Promise(setImmediate);
  };
  signIn('ana');
  const { autosave, sent, failures, host } = startAutosave(t);
  const refuse = () => Promise.reject(new Error('The disk is full.'));
  host.answer = refuse;
  autosave.queue(1, 'kept');
  await waitForRetry(); // The pause.
  await waitForRetry();
  // Two attempts but one message, because a retry runs without the report callback.
  assert.deepEqual([sent.length, failures.length, autosave.isRefused(1)], [2, 1, true]);

  forgetSession();
  await waitForRetry();
  // The refusal outlasts the session, so the page still counts as unsaved, but no draft is left in
  // the active map for a retry to send.
  assert.deepEqual([sent.length, hasRefusedEdits()], [2, true]);
  signIn('ana');
  host.answer = async () => {};
  await waitForRetry();
  assert.deepEqual([sent.length, hasRefusedEdits(), autosave.draftOf(1)], [3, false, undefined]);

  host.answer = refuse;
  autosave.queue(1, 'private');
  await waitForRetry();
  signIn('bo');
  await waitForRetry();
  // The fourth attempt was made for ana. Her draft is gone once bo signs in, so the count stays at
  // 4.
  assert.deepEqual([sent.length, hasRefusedEdits(), autosave.draftOf(1)], [4, false, undefined]);
});

test('the draft of a purged case is reported and dropped', async (t) => {
  const { autosave, failures, host } = startAutosave(t);
  host.answer = () => Promise.reject(caseNotFound());
  autosave.queue(1, 'late');
  // flush returns true although nothing was stored: a missing case can't be retried, so its draft
  // no longer counts as waiting.
  assert.deepEqual([await autosave.flush(), failures.length, hasRefusedEdits()], [true, 1, false]);
});

test('one draft can be discarded, but not while it is being saved', async (t) => {
  const { autosave, sent, host } = startAutosave(t);
  // The autosave catches whatever is thrown in here, a failed assertion included. That is why the
  // refusal's message is compared with "busy" below.
  host.answer = async (text) => {
    assert.equal(autosave.isSaving(1), true);
    assert.equal(autosave.discardDraft(1), false);
    // Draft 2 is only waiting, so it can go while draft 1 is being saved, and the running flush
    // then never reaches it.
    assert.equal(autosave.discardDraft(2), text === 'refused');
    throw new Error('busy');
  };
  autosave.queue(1, 'refused');
  autosave.queue(2, 'discarded meanwhile');
  assert.equal(await autosave.flush(), false);
  assert.deepEqual([sent.length, (autosave.refusalOf(1) as Error).message], [1, 'busy']);
  assert.equal(autosave.discardDraft(1), true);
  assert.deepEqual([hasRefusedEdits(), autosave.waiting()], [false, []]);
});
