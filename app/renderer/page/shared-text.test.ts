/*
 * Plays through a save during which both the user and a colleague change the same note. A small
 * fake host merges with the same `reconcileTexts` as the page does, so the tests can compare what
 * the page shows with what is stored.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { reconcileTexts } from '../../src/shared/cases/note-merge.ts';
import { createSharedText } from './shared-text.ts';

/** A note that a colleague changes while its user's save is under way. */
function openNote() {
  const page: { typed: string | undefined; told: number } = { typed: undefined, told: 0 };
  let stored = 'Seen at';
  const note = createSharedText<number>({
    typed: () => page.typed,
    merging: {
      merge: reconcileTexts,
      adopt(_, text) {
        page.typed = text;
      },
      tell() {
        page.told += 1;
      },
    },
  });
  const save = (meanwhile = () => {}) =>
    note.save(1, page.typed ?? '', async (expected = '') => {
      // Runs before `meanwhile`, so `page.typed` is still the text that was sent.
      const answer = reconcileTexts(expected, stored, page.typed ?? '');
      stored = answer.text;
      meanwhile();
      return answer;
    });
  const colleagueWrites = (text: string) => {
    stored = text;
  };
  // Nothing is typed yet, so this makes "Seen at" the base of the first save.
  note.show(1, stored);
  return { page, note, save, colleagueWrites, stored: () => stored };
}

test('what is typed during a save follows it, and keeps what a colleague has written', async () => {
  const { page, save, colleagueWrites, stored } = openNote();
  page.typed = 'Seen at noon';
  colleagueWrites('By the gate\nSeen at');
  await save(() => {
    page.typed = 'Seen at noon by Max';
  });
  // The page merges its later words against "Seen at noon", the text it sent, and so gains the
  // colleague's line without losing "by Max".
  assert.deepEqual([page.typed, page.told], ['By the gate\nSeen at noon by Max', 1]);
  await save();
  assert.equal(stored(), 'By the gate\nSeen at noon by Max');
});

test('the same when the workstation locks during the save', async () => {
  const { page, note, save, colleagueWrites, stored } = openNote();
  page.typed = 'Seen at noon';
  colleagueWrites('By the gate\nSeen at');
  await save(() => {
    page.typed = undefined;
  });
  page.typed = 'Seen at noon by Max'; // Its user is back.
  // The typed text wins over the stored one, and the base stays "Seen at noon", which lets the
  // next save bring in the colleague's line.
  assert.equal(note.show(1, stored()), 'Seen at noon by Max');
  await save();
  assert.equal(page.typed, 'By the gate\nSeen at noon by Max');
});
