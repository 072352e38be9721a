/*
 * Checks on real files and links which paths can be captured as an identity, and which later
 * changes on disk a comparison notices. A small tree is built in a new temporary folder before
 * each test, so tests may rename, replace and delete freely. Most cases are rows of two tables:
 * one for refusals at capture, one that captures, changes the disk and compares again. Paths in
 * the rows are functions because the folder is known only once a test runs.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join, parse } from 'node:path';
import { beforeEach, describe, test } from 'node:test';
import { noFolderLinks, onWindows } from '../../../../tests/lacking.ts';
import {
  type AssertOptions,
  assertArtifactPathIdentity,
  type CaptureOptions,
  captureArtifactPathIdentity,
  isExistingDirectoryIdentity,
} from './artifact-path-identity.ts';

/** The volume of the temporary folder. */
const VOLUME = parse(tmpdir()).root;
let root: string;
const at = (...names: string[]) => join(root, ...names);

/** `cases/one` holds `photo.jpg` and `notes/a.txt`. */
beforeEach(() => {
  // The temporary folder may itself lie behind a link, and capturing any path below it would then
  // be refused.
  root = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'identity-')));
  fs.mkdirSync(at('cases', 'one', 'notes'), { recursive: true });
  fs.writeFileSync(at('cases', 'one', 'photo.jpg'), 'photo');
  fs.writeFileSync(at('cases', 'one', 'notes', 'a.txt'), 'a');
});

/**
 * `details` is compared in full, so a test also fixes which component is blamed, not just the
 * reason.
 */
const refusal = (reason: string, failedPath: string) => ({
  name: 'CasePurgeArtifactError',
  code: 'QEL_CASE_PURGE_ARTIFACT_FAILED',
  details: { reason, failedPath },
});

describe('a path is refused', () => {
  // On Windows a junction needs no special rights but an absolute target; other systems ignore
  // this type.
  const link = () => fs.symlinkSync(at('cases'), at('link'), 'junction');
  const hardLink = () => fs.linkSync(at('cases', 'one', 'photo.jpg'), at('cases', 'one', 'twin.jpg'));
  // Components are checked from the volume root downwards, and the first bad one is reported. For
  // `link/one/photo.jpg` that is `link`; for `photo.jpg/x` it is the file `photo.jpg`, before `x`
  // is looked up. A volume root is refused with `recursive` even where `allowVolumeRoot` is set.
  const rows: [
    what: string,
    reason: string,
    path: () => string,
    failed: () => string,
    prepare?: (() => void) | undefined,
    options?: CaptureOptions,
  ][] = [
    ['that is relative', 'unsafe_artifact_root', () => join('cases', 'one'), () => join('cases', 'one')],
    ['that is blank', 'unsafe_artifact_root', () => ' ', () => ' '],
    ['that is a whole volume', 'unsafe_artifact_root', () => VOLUME, () => VOLUME],
    [
      'that is a whole volume, with everything in it',
      'unsafe_artifact_root',
      () => VOLUME,
      () => VOLUME,
      undefined,
      { allowVolumeRoot: true, recursive: true },
    ],
    ['below a link', 'unsafe_reparse_point', () => at('link', 'one', 'photo.jpg'), () => at('link'), link],
    ['that is a link', 'unsafe_reparse_point', () => at('link'), () => at('link'), link],
    [
      'below a file',
      'unsafe_artifact_parent',
      () => at('cases', 'one', 'photo.jpg', 'x'),
      () => at('cases', 'one', 'photo.jpg'),
    ],
    ['that is a device', 'unsafe_artifact_type', () => '/dev/null', () => '/dev/null'],
    [
      'that has a second name',
      'ambiguous_hard_link',
      () => at('cases', 'one', 'twin.jpg'),
      () => at('cases', 'one', 'twin.jpg'),
      hardLink,
    ],
    ['that holds a link', 'unsafe_reparse_point', () => root, () => at('link'), link, { recursive: true }],
  ];
  for (const [what, reason, path, failed, prepare, options] of rows) {
    // Rows are matched by the very function `link` and by the word "device" in the title, so a
    // wrapped function or a reworded title would lose its skip.
    test(what, { skip: prepare === link ? noFolderLinks : what.includes('device') && onWindows }, () => {
      prepare?.();
      assert.throws(() => captureArtifactPathIdentity(path(), options), refusal(reason, failed()));
    });
  }

  test('for a second name, but not to those who only read', () => {
    hardLink();
    const options = { recursive: true, allowHardLinks: true };
    const read = captureArtifactPathIdentity(at('cases', 'one'), options);
    const paths = read.children.map(({ path }) => path);
    assert.deepEqual(paths, ['notes', join('notes', 'a.txt'), 'photo.jpg', 'twin.jpg']);
    // The options are not part of the identity. Without `allowHardLinks` the new capture itself
    // refuses, before anything is compared, so the reason is the hard link and not a changed
    // identity.
    assert.throws(() => assertArtifactPathIdentity(read, undefined, { recursive: true }), {
      details: { reason: 'ambiguous_hard_link', failedPath: at('cases', 'one', 'photo.jpg') },
    });
  });
});

test('a volume root is known by itself, where it is allowed', () => {
  const volume = captureArtifactPathIdentity(VOLUME, { allowVolumeRoot: true });
  const { dev, ino } = fs.lstatSync(VOLUME, { bigint: true });
  assert.deepEqual(volume, {
    targetPath: VOLUME,
    parents: [],
    children: [],
    exists: true,
    volumeRoot: { dev: `${dev}`, ino: `${ino}` },
  });
  // The check captures the root again, so it needs the permission again.
  assertArtifactPathIdentity(volume, VOLUME, { allowVolumeRoot: true });
  // A root has no `parents` to tell that it is a folder; `volumeRoot` stands in for them.
  assert.equal(isExistingDirectoryIdentity(volume), true);
});

test('a folder exists however its path is written, and a blank belongs to the name', () => {
  const folder = captureArtifactPathIdentity(`${at('cases')}/./one/`);
  assert.deepEqual([folder.targetPath, isExistingDirectoryIdentity(folder)], [at('cases', 'one'), true]);
  // If the trailing blank were trimmed, this would find the existing `photo.jpg`.
  assert.equal(captureArtifactPathIdentity(at('cases', 'one', 'photo.jpg ')).exists, false);
});

describe('an identity, read back from a journal,', () => {
  const photo = () => at('cases', 'one', 'photo.jpg');
  const one = () => at('cases', 'one');
  // The new file exists beside the old one before the rename, so the two cannot share a file id.
  // Writing in place would keep the id, and the identity would still hold.
  const replaceFile = (path: string) => {
    fs.writeFileSync(at('new'), 'new');
    fs.renameSync(at('new'), path);
  };
  // The original stays in `old`, so its id is not free to be given to the copy.
  const replaceFolder = (path: string) => {
    fs.renameSync(path, at('old'));
    fs.cpSync(at('old'), path, { recursive: true });
  };
  const tree = { recursive: true };
  // Capturing ignores `allowMissingChildren`; only the comparison reads it.
  const partOfTree = { recursive: true, allowMissingChildren: true };

  // `then` is the path to check after the change, by default the captured one. A rename to
  // `cases/one/x` holds because only the last component's path is swapped in the record; moved to
  // `x`, the item has other parents. Both `/none-1/x` and `/none-2/x` have an empty parent list,
  // so they differ only because a missing item never matches another path. With `photo.jpg` gone,
  // two of three children remain, which passes only if children may be missing.
  const rows: [
    outcome: 'holds' | 'fails',
    when: string,
    path: () => string,
    change: () => void,
    then?: (() => string) | undefined,
    options?: AssertOptions,
  ][] = [
    ['holds', 'while nothing changes', photo, () => {}],
    ['holds', 'when the file is written to', photo, () => fs.appendFileSync(photo(), '!')],
    ['fails', 'when the file is replaced', photo, () => replaceFile(photo())],
    ['fails', 'when the file is gone', photo, () => fs.rmSync(photo())],
    ['fails', 'when a folder above is replaced by its copy', photo, () => replaceFolder(at('cases'))],
    ['holds', 'while nothing is there', () => at('none', 'x'), () => {}],
    ['fails', 'once something is there', () => at('none'), () => fs.mkdirSync(at('none'))],
    [
      'holds',
      'at a new name in the same folder',
      photo,
      () => fs.renameSync(photo(), at('cases', 'one', 'x')),
      () => at('cases', 'one', 'x'),
    ],
    [
      'fails',
      'at a new place in another folder',
      photo,
      () => fs.renameSync(photo(), at('x')),
      () => at('x'),
    ],
    ['fails', 'at another path where nothing is either', () => at('none'), () => {}, () => at('nothing')],
    ['fails', 'at another path of nothing at all', () => '/none-1/x', () => {}, () => '/none-2/x'],
    ['holds', 'with its whole tree', one, () => {}, undefined, tree],
    ['fails', 'when a child is added', one, () => fs.mkdirSync(at('cases', 'one', 'x')), undefined, tree],
    ['fails', 'when a child is gone', one, () => fs.rmSync(photo()), undefined, tree],
    ['holds', 'when a child may be gone', one, () => fs.rmSync(photo()), undefined, partOfTree],
    ['fails', 'when what is left was replaced', one, () => replaceFile(photo()), undefined, partOfTree],
    [
      'fails',
      'when what is left holds more',
      one,
      () => fs.mkdirSync(at('cases', 'one', 'x')),
      undefined,
      partOfTree,
    ],
  ];
  for (const [outcome, when, path, change, then = path, options] of rows) {
    test(`${outcome} ${when}`, () => {
      // The round trip through JSON stands for the journal: ids must survive it as strings.
      const identity = JSON.parse(JSON.stringify(captureArtifactPathIdentity(path(), options)));
      change();
      const check = () => assertArtifactPathIdentity(identity, then(), options);
      // A failed comparison blames the path that was checked, not the component that differs.
      if (outcome === 'holds') assert.equal(check().targetPath, then());
      else assert.throws(check, refusal('artifact_identity_changed', then()));
    });
  }

  test('fails when a link takes the place of a folder above, though the same file is behind it', {
    skip: noFolderLinks,
  }, () => {
    const identity = captureArtifactPathIdentity(photo());
    fs.renameSync(at('cases'), at('moved'));
    fs.symlinkSync(at('moved'), at('cases'), 'junction');
    // The file behind the link still has its recorded ids, but each component is read without
    // following links, so the walk stops at `cases`.
    assert.throws(() => assertArtifactPathIdentity(identity), refusal('unsafe_reparse_point', at('cases')));
  });

  test('does not depend on the language that its children were sorted in', () => {
    const identity = captureArtifactPathIdentity(one(), tree);
    assertArtifactPathIdentity({ ...identity, children: identity.children.toReversed() }, undefined, tree);
  });
});
