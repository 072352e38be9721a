import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, describe, test } from 'node:test';
import { readJson, writeJsonAtomically, writeJsonOnce } from './durable-json.ts';

describe('a durable record', () => {
  let folder: string;
  beforeEach(() => {
    folder = join(mkdtempSync(join(tmpdir(), 'record-')), 'new', 'folder');
  });

  test('replaces the one before and leaves nothing beside it', () => {
    const file = join(folder, 'owner.json');
    writeJsonAtomically(file, { token: 1 });
    writeJsonAtomically(file, { token: 2 });
    assert.equal(readFileSync(file, 'utf8'), '{"token":2}\n');
    assert.deepEqual(readdirSync(folder), ['owner.json']);
  });

  test('that is written once is never replaced', () => {
    const file = join(folder, 'receipt.json');
    writeJsonOnce(file, { token: 1 });
    assert.throws(() => writeJsonOnce(file, { token: 2 }), { code: 'EEXIST' });
    assert.deepEqual([readJson(file), readdirSync(folder)], [{ token: 1 }, ['receipt.json']]);
  });

  test('that cannot take its place says so and leaves nothing behind', () => {
    mkdirSync(join(folder, 'owner.json'), { recursive: true });
    assert.throws(() => writeJsonAtomically(join(folder, 'owner.json'), {}));
    assert.deepEqual(readdirSync(folder), ['owner.json']);
  });

  test('that is broken reads as none', () => {
    mkdirSync(folder, { recursive: true });
    writeFileSync(join(folder, 'cut.json'), '{"token":');
    assert.deepEqual([readJson(join(folder, 'cut.json')), readJson(join(folder, 'none.json'))], [null, null]);
  });
});
