import assert from 'node:assert/strict';
import { statSync } from 'node:fs';
import { test } from 'node:test';
import { getQelTempRoot } from './qel-temp-root.ts';

test('the temporary folder stays where it is once the process uses it', () => {
  const { TMPDIR } = process.env;
  const folder = getQelTempRoot();
  process.env.TMPDIR = folder;
  assert.equal(getQelTempRoot(), folder);
  process.env.TMPDIR = TMPDIR;
  assert.ok(statSync(folder).isDirectory());
});
