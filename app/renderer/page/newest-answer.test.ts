/*
 * Checks `createNewestAnswer` with requests that settle in a chosen order, while `openCase` plays
 * the part of the page's current case.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { createNewestAnswer } from './newest-answer.ts';

test('only the newest answer is drawn, and only for the same case', async () => {
  let openCase = 1;
  const newest = createNewestAnswer(() => {
    const startedIn = openCase;
    return () => openCase === startedIn;
  });
  const drawn: string[] = [];
  const ask = (request: Promise<string>) =>
    newest.draw(
      request,
      (answer) => drawn.push(answer),
      (error) => drawn.push(String(error)),
    );
  const slow = Promise.withResolvers<string>();

  // Both are replaced before their callbacks can run, so even the early rejection finds a newer
  // request and is not drawn.
  const superseded = [ask(slow.promise), ask(Promise.reject('early failure'))];
  assert.equal(await ask(Promise.resolve('newest')), true);
  slow.resolve('late');
  assert.deepEqual(await Promise.all(superseded), [false, false]);

  const dropped = ask(Promise.resolve('dropped'));
  newest.drop();
  await dropped;
  // Still the newest request, but the case number changes before its callback runs, so `isSame`
  // drops it.
  const ofOtherCase = ask(Promise.resolve('of the other case'));
  openCase = 2;
  await ofOtherCase;
  await ask(Promise.reject('failure'));
  assert.deepEqual(drawn, ['newest', 'failure']);
});
