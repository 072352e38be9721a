/*
 * Replaces an output that holds 'old' and kills the work at each step, once with a copied source
 * and once with a built one. After recovery the output must be entirely old or entirely new.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { interruptEverywhere, SELECTED } from './interrupt-everywhere.ts';

for (const work of ['copied', 'built']) {
  test(`a ${work} export killed at any moment leaves the old file or the new one, no other copy, and reports an unaudited one`, async () => {
    const phases = new Set<string>();
    await interruptEverywhere(
      work,
      (root) => fs.writeFileSync(join(root, 'output', 'photo.jpg'), 'old'),
      ({ phase, pending, isAudited, staged, outputs: { 'photo.jpg': output, ...hidden } }) => {
        phases.add(phase);
        const isNew = !!output?.equals(SELECTED);
        assert.ok(isNew || output?.toString() === 'old', phase);
        // Recovery leaves the publication open in just these two phases, so the count is 1 there
        // and 0 elsewhere.
        assert.equal(pending, Number(['prepared', 'published'].includes(phase)), phase);
        if (phase === 'declared') assert.ok(!isNew);
        if (isAudited) assert.ok(isNew, phase);
        assert.deepEqual(staged, pending ? ['owner.json', 'publication.json'] : [], phase);
        assert.ok(!Object.values(hidden).some((copy) => copy.equals(SELECTED)), phase);
        // With nothing pending, no side file may remain, and the log entry must exist exactly when
        // the new file is in place.
        if (!pending) assert.deepEqual([hidden, isAudited], [{}, isNew], phase);
      },
    );
    // Proves that the kills have reached every phase; otherwise a check above might never have
    // applied.
    assert.deepEqual(
      phases,
      new Set(['none', 'declared', 'prepared', 'published', 'registered', 'complete']),
    );
  });
}
