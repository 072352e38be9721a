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
  ] as const) {
    const [caret, text] = [before.indexOf('|'), after.replace('|', '')];
    const place = caretAfter(before.replace('|', ''), text, caret);
    assert.equal(`${text.slice(0, place)}|${text.slice(place)}`, after);
  }
});
