/*
 * Checks which video clips are shown at given seconds around a fixed start, including clips
 * without a length or a place.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ReconClip } from '../../../src/shared/recon/recon-records.ts';
import { clipsAt, placeClips } from './active-clips.ts';

/**
 * Months count from 0 in `Date.UTC`, so 2 is March.
 */
const START = Date.UTC(2026, 2, 4, 20);
const iso = (second: number) => new Date(START + second * 1000).toISOString();
const clip = (label: string, given: Partial<ReconClip>) =>
  ({ label, durationMs: 0, clipStartAt: null, clipEndAt: null, isPinned: false, ...given }) as ReconClip;

test('the grid has the clips at the playhead, and the pinned ones always', () => {
  const placed = placeClips([
    clip('gate', { clipStartAt: iso(0), clipEndAt: iso(10) }),
    clip('yard', { clipStartAt: iso(10), durationMs: 5000 }),
    clip('hour', { clipStartAt: iso(20) }), // Its length is unknown.
    clip('unplaced', {}),
    clip('clock never set', { clipStartAt: '1970-01-01T12:00:00.000Z', clipEndAt: iso(60) }),
    clip('pinned', { isPinned: true }),
  ]);
  const shownAt = (second: number) =>
    clipsAt(placed, START + second * 1000)
      .map((one) => one.clip.label)
      .join(', ');
  // Both ends of a clip count, so "gate" and "yard" meet at 10. An unknown length is taken as an
  // hour: 20 + 3600 = 3620. The clip dated 1970 never shows, though its end lies at 60.
  const expected = { '-1': '', 0: 'gate', 10: 'gate, yard', 15: 'yard', 16: '', 3620: 'hour', 3621: '' };
  for (const [second, labels] of Object.entries(expected)) {
    assert.equal(shownAt(Number(second)), ['pinned', labels].filter(Boolean).join(', '), `at ${second} s`);
  }
});
