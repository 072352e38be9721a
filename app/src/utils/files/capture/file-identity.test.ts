/*
 * Checks on real files which changes an identity record notices, who may remove a file, and how
 * folders and candidate names are made. Each test starts with a new folder that holds `case/file`.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, test } from 'node:test';
import { noFolderLinks } from '../../../../../tests/lacking.ts';
import { candidatePathFor, ensureDirectory, removeOwnedDestination } from './candidates.ts';
import { assertFileIdentity, inspectFileIdentity } from './file-identity.ts';

let folder: string;
const at = (name: string) => join(folder, name);

beforeEach(() => {
  folder = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'identity-')));
  fs.mkdirSync(at('case'));
  fs.writeFileSync(at('case/file'), 'bytes');
});

test('a record holds for that very file and for nothing else', () => {
  // The rows run in order on the same files, each with a new record. The file removed by one row
  // is therefore missing when the next takes its record, which then has a null stamp and demands
  // that the path stays free.
  const rows: [what: string, change: () => void][] = [
    ['other bytes of the same size', () => fs.writeFileSync(at('case/file'), 'setyb')],
    ['an older time', () => fs.utimesSync(at('case/file'), 1, 1)],
    ['another file of that name', () => fs.renameSync(at('other'), at('case/file'))],
    ['a second name', () => fs.linkSync(at('case/file'), at('second'))],
    ['no file', () => fs.rmSync(at('case/file'))],
    ['a file where none was', () => fs.writeFileSync(at('case/file'), '')],
    [
      'another folder with that file in it',
      () => {
        // The file itself moves back under its old path, but its parent is now a different folder.
        fs.renameSync(at('case'), at('old case'));
        fs.mkdirSync(at('case'));
        fs.renameSync(at('old case/file'), at('case/file'));
      },
    ],
  ];
  fs.writeFileSync(at('other'), 'bytes');
  for (const [what, change] of rows) {
    const record = inspectFileIdentity(at('case/file'));
    // The record must hold before the change, or the throw below would prove nothing.
    assertFileIdentity(record);
    change();
    assert.throws(() => assertFileIdentity(record), what);
    // A leftover second name would make the next inspection refuse the file for its hard links.
    fs.rmSync(at('second'), { force: true });
  }
});

test('a file is removed by its owner even after writes, and a stranger is not', () => {
  const { identity } = inspectFileIdentity(at('case/file'));
  fs.appendFileSync(at('case/file'), ' and more');
  fs.writeFileSync(at('stranger'), ''); // Made now, or the system could give it the removed file's id.
  removeOwnedDestination(identity, at('case/file'));
  // Removing a file that is already gone does nothing.
  removeOwnedDestination(identity, at('case/file'));
  fs.renameSync(at('stranger'), at('case/file'));
  assert.throws(() => removeOwnedDestination(identity, at('case/file')));
  // The refused stranger is still in place.
  assert.deepEqual(fs.readdirSync(at('case')), ['file']);
});

test('a folder is created with its parents, but never through a link or a file', {
  skip: noFolderLinks,
}, () => {
  assert.equal(ensureDirectory(at('new/deep')).exists, true);
  fs.symlinkSync(at('case'), at('link'), 'junction');
  // These go through a link, through a file, and onto a file that exists.
  for (const name of ['link/new', 'case/file/new', 'case/file']) {
    assert.throws(() => ensureDirectory(at(name)), name);
  }
  // A folder made through the link would show up here as `new`.
  assert.deepEqual(fs.readdirSync(at('case')), ['file']);
});

test('only a whole capture id and a place in the list name a candidate', () => {
  const id = '0f8fad5b-d9cb-469f-a165-70867728950e';
  assert.equal(candidatePathFor(join('/data/photo'), id, 3), join(`/data/.qel-copy-${id}-3.partial`));
  // A negative index, a fraction, and an id of 35 characters instead of 36.
  for (const [captureId, index] of [
    [id, -1],
    [id, 1.5],
    [id.slice(1), 0],
  ] as const) {
    assert.throws(() => candidatePathFor('/data/photo', captureId, index));
  }
});
