import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { readRecord } from '../shared/values/read.ts';
import { readJson } from '../utils/files/durable-json.ts';
import { prepareProfile } from './browser-profile.ts';

test('a profile whose preferences a power cut has emptied does not fall back to saving passwords', () => {
  const profile = mkdtempSync(join(tmpdir(), 'profile-'));
  const file = join(profile, 'Default', 'Preferences');
  const savesPasswords = () => readRecord(readJson(file)).credentials_enable_service;
  mkdirSync(join(profile, 'Default'));
  writeFileSync(file, '');
  prepareProfile(profile);
  assert.equal(savesPasswords(), false);

  writeFileSync(file, '{"chosen":"by the browser"}');
  prepareProfile(profile);
  assert.deepEqual(readJson(file), { chosen: 'by the browser' });
});
