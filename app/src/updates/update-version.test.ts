/*
 * Pins down how versions are ordered and parsed, and which product versions and channels are
 * accepted.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import {
  assertReleaseChannel,
  compareReleaseVersions,
  normalizeWindowsProductVersion,
  parseReleaseVersion,
} from './update-version.ts';

test('versions are ordered by semantic precedence', () => {
  // Numbers come before words, 9 before 10 by value, and `Z` before `alpha` because capitals sort
  // first.
  const prereleases = ['0', '9', '10', 'Z', 'alpha', 'alpha.1', 'alpha.beta', 'beta.2', 'beta.11', 'rc.1'];
  // As JavaScript numbers the last two majors would round to the same value; compared as text they
  // stay apart.
  const rising = [
    ...prereleases.map((suffix) => `1.0.0-${suffix}`),
    ...['1.0.0', '1.9.9', '1.10.0', '2.0.0', '90071992547409920.0.0', '90071992547409921.0.0'],
  ];
  // Each pair is compared in both directions and each version with itself: positions 0 and 2 must
  // give -1.
  for (const [i, left] of rising.entries()) {
    for (const [j, right] of rising.entries()) {
      assert.equal(compareReleaseVersions(left, right), Math.sign(i - j), `${left} against ${right}`);
    }
  }
  assert.equal(compareReleaseVersions(' 1.0.0+build.5 ', '1.0.0'), 0);
});

test('a text outside the grammar is no version', () => {
  for (const text of ['v1.0.0', '1.0', '01.0.0', '1.0.0-01', '1.0.0-a..1', '1.0 .0', '1.0.0+', '', null]) {
    assert.equal(parseReleaseVersion(text), null, String(text));
  }
});

test('a product version may only add zeros to a release number', () => {
  assert.deepEqual(['1.4.2', '1.4.2.000', '1.4.2.1', '1.4', '1.04.2'].map(normalizeWindowsProductVersion), [
    '1.4.2',
    '1.4.2',
    null,
    null,
    null,
  ]);
});

test('a release must belong to the requested channel', () => {
  const release = { channel: 'Beta', version: '2.0.0-rc.1' };
  assertReleaseChannel(release, 'beta');
  // The channel name is compared first, so this message appears rather than the one about
  // prereleases.
  assert.throws(
    () => assertReleaseChannel(release, 'stable'),
    /channel beta did not match requested channel stable/,
  );
});
