/*
 * Checks where a caret, or the two ends of a selection, stand after the text around them has
 * changed. Each case draws the positions into both strings as marks, which are taken out before
 * `caretAfter` runs and put back at the offsets it returns, so a failure shows the misplaced mark.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { caretAfter } from './replace-text.ts';

test('the caret stays in its own line when a colleague changes the text around it', () => {
  // The caret is the bar.
  for (const [before, after] of [
    ['Seen at|', 'Seen at|\nGate open'],
    ['Seen at|', 'Gate open\nSeen at|'],
    ['One\nSeen at|\nTwo', 'One!\nSeen at|\nTwo!'],
    ['One\n|\nTwo\n\nThree', 'One!\n|\nTwo!\n\nThree!'],
    ['Their li|ne', '|Another'],
    ['I saw|.', 'Yesterday I saw| a man.'],
    ['One\nI saw|\nTwo', 'One!\nYesterday I saw| a man\nTwo!'],
    ['|Seen at\nTwo', 'Gate open\n|Seen at\nTwo!'],
    ['One\nTwo\n|', 'One!\nTwo\n|'],
    ['One\n\n|\n\nTwo', 'One!\n\n|\n\nTwo!'],
    ['The gate and the ga|te', 'A gate and the ga|te.'],
  ] as const) {
    const [caret, text] = [before.indexOf('|'), after.replace('|', '')];
    const place = caretAfter(before.replace('|', ''), text, caret);
    assert.equal(`${text.slice(0, place)}|${text.slice(place)}`, after);
  }
});

test('a selected word stays selected, also beside the same word of a colleague', () => {
  for (const [before, after] of [
    ['The [gate] was open', 'By noon, the [gate] was open.'],
    ['One\n[gate]\nTwo', 'gate!\nOne\nA [gate] here\nTwo'],
  ] as const) {
    const text = after.replace(/[[\]]/g, '');
    const old = before.replace(/[[\]]/g, '');
    // Taking out the opening bracket moves the end back by one: in "The [gate] was open" the
    // brackets are at 4 and 9, and the word spans 4 to 8.
    const [from, to] = [before.indexOf('['), before.indexOf(']') - 1];
    const [start, end] = [caretAfter(old, text, from, true), caretAfter(old, text, to)];
    assert.equal(`${text.slice(0, start)}[${text.slice(start, end)}]${text.slice(end)}`, after);
  }
});
