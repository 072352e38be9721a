/*
 * Checks the tags of cases against a test database: what a given list is reduced to, how spellings
 * and colours are shared between cases, and which changes are refused. Each test opens a database
 * of its own through `openTags`, so the ids 1 to 3 and the audit rows start afresh.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import { openTestDatabase } from '../test-database.ts';
import { createCaseTags } from './case-tags.ts';

/** Two cases that may change, and one on legal hold. */
function openTags() {
  // Each argument makes one case, with ids from 1 on, so the case on hold is number 3.
  const { db, unit, audit } = openTestDatabase({}, {}, { status: 'Legal Hold' });
  return { db, audit, tags: createCaseTags(unit) };
}

describe('the tags of a case', () => {
  const rows: [what: string, given: unknown, kept: string[], message: string][] = [
    [
      'blanks and repeats',
      ['Urgent', ' urgent ', 'Fraud   case', ''],
      ['Urgent', 'Fraud case'],
      'Case tags updated (2)',
    ],
    [
      'records',
      [{ label: 'CCTV', color: 'red' }, { title: 'Night' }],
      ['CCTV', 'Night'],
      'Case tags updated (2)',
    ],
    ['no list at all', 'Urgent', [], 'Case tags updated'],
  ];
  for (const [what, given, kept, message] of rows) {
    test(what, () => {
      const { tags, audit } = openTags();
      assert.deepEqual(tags.setCaseTags(1, given, 'Ana'), kept);
      assert.deepEqual(audit(), [message]);
    });
  }

  test('a new spelling in one case shows in every case, and the colour stays', () => {
    const { db, tags } = openTags();
    tags.setCaseTags(1, [{ name: 'Urgent', color: 'red' }], 'Ana');
    // "urgent" finds the row that case 1 made and renames it. No colour comes with it, so red
    // stays.
    tags.setCaseTags(2, ['urgent'], 'Ana');
    assert.deepEqual(tags.listCaseTags(1), ['urgent']);
    assert.equal(db.prepare('SELECT color FROM tags').pluck().get(), 'red');
  });

  test('a change keeps the tags that others have added, and removes a tag in any spelling', () => {
    const { tags } = openTags();
    tags.setCaseTags(1, ['Night', 'Theirs'], 'Bo');
    // "theirs" is in the list already, so adding it neither doubles the tag nor changes its
    // spelling.
    tags.setCaseTags(1, { add: ['Mine', 'theirs'], remove: ['night'] }, 'Ana');
    assert.deepEqual(tags.listCaseTags(1), ['Mine', 'Theirs']);
  });

  test('single tags add up to as many as one list may have, and may always be removed', () => {
    const { tags } = openTags();
    const names = Array.from({ length: 500 }, (_, number) => `Tag ${number}`);
    tags.setCaseTags(1, names, 'Ana');
    const addAnother = () => tags.setCaseTags(1, { add: ['Another'] }, 'Ana');
    // 500 tags and one more make 501. After "Tag 0" has gone there are 499, and the same call
    // succeeds.
    assert.throws(addAnother, /At most 500 entries/);
    tags.setCaseTags(1, { remove: ['Tag 0'] }, 'Ana');
    assert.equal(addAnother().length, 500);
  });

  test('a case on hold keeps its tags, and the log says nothing', () => {
    const { tags, audit } = openTags();
    assert.throws(() => tags.setCaseTags(3, ['Urgent'], 'Ana'), /view-only/);
    assert.deepEqual([tags.listCaseTags(3), audit()], [[], []]);
  });
});

test('the tags of many cases come together', () => {
  const { tags } = openTags();
  tags.setCaseTags(2, ['night', 'CCTV'], 'Ana');
  // The text "2" reads as id 2 and falls on the same map entry; 0, -1 and "x" are no ids and are
  // passed over.
  assert.deepEqual(
    [...tags.listCaseTagsByCaseIds([2, '2', 1, 0, -1, 'x'])],
    [
      [2, ['CCTV', 'night']],
      [1, []],
    ],
  );
});
