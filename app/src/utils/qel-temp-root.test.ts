/*
 * Lets two configuration folders stand for two users, and checks that their temporary folders
 * differ and are closed to others.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { onWindows } from '../../../tests/lacking.ts';
import { getQelTempRoot } from './qel-temp-root.ts';

test('each user has a temporary folder that no other can enter', {
  skip: onWindows && 'its folders get no mode',
}, () => {
  const { XDG_CONFIG_HOME } = process.env;
  const folders = ['ann', 'bob'].map((user) => {
    process.env.XDG_CONFIG_HOME = mkdtempSync(join(tmpdir(), user));
    return getQelTempRoot();
  });
  process.env.XDG_CONFIG_HOME = XDG_CONFIG_HOME;
  assert.notEqual(folders[0], folders[1]);
  // The mask keeps the permissions of group and others: 0o700 & 0o77 is 0, while 0o755 would give
  // 0o55.
  for (const folder of folders) assert.equal(statSync(folder).mode & 0o77, 0);
});
