/*
 * Checks where labels are cut to fit a caption's two lines, and on which side of its node a
 * caption goes.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { captionStandsAbove, wrapCaption } from './captions.ts';

test('a label is broken at a separator into two lines that keep its end', () => {
  // Lines hold 22 units unless told otherwise. The bodycam name has 38: a break after `Bodycam_`
  // would leave 30, too many for the second line, so it is cut at 22 and 16 remain.
  for (const [label, ...lines] of [
    [' Short name ', 'Short name'],
    ['Case12_intake_scan_part3.pdf', 'Case12_intake_scan_', 'part3.pdf'],
    ['Statement of witness two', 'Statement of witness', 'two'],
    ['interview_room_camera_front.mp4', 'interview_room_camera_', 'front.mp4'],
    ['ABCDEFGHIJKLMNOPQRSTUVWXYZ', 'ABCDEFGHIJKLMNOPQRSTUV', 'WXYZ'],
    ['Bodycam_ABCDEFGHIJKLMNOPQRSTUVWXYZ.mp4', 'Bodycam_ABCDEFGHIJKLMN', 'OPQRSTUVWXYZ.mp4'],
    ['Interview recording of the second witness.wav', 'Interview recording', '…second witness.wav'],
    [
      '2026-0001 evidence photograph of the rear door panel 0042.jpg',
      '2026-0001 evidence',
      '…door panel 0042.jpg',
    ],
    [`${'abcdefghijklmnopqrstuvwxyz'.repeat(2)}0123`, 'abcdefghijklmnopqrstuv', '…jklmnopqrstuvwxyz0123'],
    ['Security company (no. 29414)', 'Security company', '(no. 29414)'],
    ['Harbour Freight Company Ltd (no. 29414)', 'Harbour Freight', '…Ltd (no. 29414)'],
    // No line begins or ends within a character of two code units.
    [`A${'😀'.repeat(12)}`, `A${'😀'.repeat(10)}`, '😀😀'],
    [`${'😀'.repeat(40)}`, '😀'.repeat(11), `…${'😀'.repeat(10)}`],
  ] as const) {
    assert.deepEqual(wrapCaption(label), lines);
  }
  // After `Loading_bay_` 18 units are left. Their last 13 are `a_3_night.mp4`, whose first
  // separator comes before index 5, so the stump `a_` is dropped.
  assert.deepEqual(wrapCaption('Loading_bay_camera_3_night.mp4', 14), ['Loading_bay_', '…3_night.mp4']);
  assert.deepEqual(wrapCaption('Van (no. 29414)', 14), ['Van', '(no. 29414)']);
  // With 28 units it would fill two lines of 14, but a numbered label isn't cut within a word for
  // that.
  assert.deepEqual(wrapCaption('Security company (no. 29414)', 14), ['Security', '…(no. 29414)']);
});

test('a caption stands above its node when edges lead only downwards', () => {
  const [up, down, aside] = [
    { x: 10, y: -100 },
    { x: -10, y: 100 },
    { x: 100, y: 20 },
  ];
  // `aside` has a steepness of 20 / 100 = 0.2, under the limit of 0.3, so it counts neither way.
  // An end on the node itself gives 0 / 0: NaN fails both comparisons.
  for (const [isAbove, ...otherEnds] of [
    [false],
    [false, up],
    [true, down],
    [true, aside, down],
    [false, aside],
    [false, down, up],
    [false, { x: 0, y: 0 }],
  ] as const) {
    assert.equal(captionStandsAbove({ x: 0, y: 0 }, otherEnds), isAbove, JSON.stringify(otherEnds));
  }
});
