/*
 * Tests which folders the application accepts as its own, when it may delete them, and how
 * evidence from outside is copied in. The first tests give paths to the checks and compare the
 * verdict or the reason; the later ones create, mark, delete and copy in a real folder tree. That
 * tree is built anew before each test, with a link that leads out of the data folder, so a test
 * can show that nothing behind a link was touched.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join, win32 } from 'node:path';
import { beforeEach, describe, test } from 'node:test';
import { isReadOnly } from '../../../../tests/alter-original.ts';
import { noFileLinks, noFolderLinks } from '../../../../tests/lacking.ts';
import { migrateLegacyEvidenceRoot } from './legacy-evidence-root.ts';
import { assertSafeManagedDelete, ensureManagedDirectory, hasManagedMarker } from './managed-directories.ts';
import {
  isBlockedExternalRoot,
  isForeignShare,
  validateCanonicalManagedPath,
  validateManagedEvidenceRoot,
} from './managed-path-checks.ts';

let root: string;
let dataRoot: string;

/** `data/link` leads to `outside`, which holds `case/photo.jpg`. */
beforeEach(() => {
  // The temporary folder may itself lie behind a link, which the checks would refuse or resolve to
  // another path.
  root = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'managed-')));
  dataRoot = join(root, 'data');
  fs.mkdirSync(dataRoot);
  fs.mkdirSync(join(root, 'outside', 'case'), { recursive: true });
  fs.writeFileSync(join(root, 'outside', 'case', 'photo.jpg'), 'photo');
  // Windows lets an ordinary user make a junction, but not always a symbolic link; other platforms
  // ignore the type.
  if (!noFolderLinks) fs.symlinkSync(join(root, 'outside'), join(dataRoot, 'link'), 'junction');
});

test('a folder that holds more than the application is blocked in every letter case', () => {
  // The home folder passed in decides what is blocked: with a home on D:, the root `D:\` is
  // refused and `C:\` is not.
  const rows: [path: string, isBlocked: boolean][] = [
    ['D:\\', true],
    ['d:\\users\\', true],
    ['D:\\Users\\Ann', true],
    ['D:\\Users\\Ann\\DOCUMENTS', true],
    ['D:\\Users\\Ann\\Documents\\QEL', false],
    ['C:\\', false],
  ];
  for (const [path, isBlocked] of rows) {
    assert.equal(isBlockedExternalRoot(path, win32, 'D:\\Users\\Ann'), isBlocked, path);
  }
});

test('a path to another computer is known by its text, in every spelling', () => {
  const here = 'C:\\ProgramData\\Kestrune\\qel-data';
  // A share counts as foreign unless the data folder lies on the same one. Letter case and the
  // direction of slashes make no difference there, but the `\\?\UNC\` spelling is foreign even for
  // the same share.
  const rows: [path: string, dataDir: string, isForeign: boolean][] = [
    ['\\\\server\\share\\x.mp4', here, true],
    [' //server/share/x.mp4', here, true],
    ['\\/server\\share\\x.mp4', here, true],
    ['\\\\?\\UNC\\server\\share\\x.mp4', here, true],
    ['\\??\\UNC\\server\\share\\x.mp4', here, true],
    ['\\\\server', here, true],
    ['C:\\videos\\x.mp4', here, false],
    ['\\videos\\x.mp4', here, false],
    ['/videos/x.mp4', '/home/qel-data', false],
    ['\\\\NAS\\Cases\\x.mp4', '\\\\nas\\cases\\qel-data', false],
    ['//nas/cases/x.mp4', '\\\\nas\\cases\\qel-data', false],
    ['\\\\nas\\other\\x.mp4', '\\\\nas\\cases\\qel-data', true],
    ['\\\\?\\UNC\\nas\\cases\\x.mp4', '\\\\nas\\cases\\qel-data', true],
  ];
  for (const [path, dataDir, isForeign] of rows) assert.equal(isForeignShare(path, dataDir), isForeign, path);
});

test('evidence is kept only in a folder that really lies in the data folder', () => {
  // A null reason means that the path is accepted, with the spaces around it trimmed. The last row
  // is a template string because `join` would resolve the `..` before the check saw it.
  const rows: [path: string, reason: RegExp | null][] = [
    [join(dataRoot, 'evidence'), null],
    [` ${join(dataRoot, 'a', 'b')} `, null],
    [' ', /is required/],
    [join(homedir(), 'Documents'), /too broad/],
    [dataRoot, /data directory itself/],
    [`${dataRoot}/../other`, /must live inside/],
  ];
  for (const [path, reason] of rows) {
    const validation = validateManagedEvidenceRoot(path, dataRoot);
    // If a path is wrongly accepted, the word 'accepted' stands in for the reason, matches no
    // pattern and fails the test.
    if (reason) assert.match(validation.ok ? 'accepted' : validation.reason, reason);
    else assert.deepEqual(validation, { ok: true, resolvedPath: path.trim() });
  }
});

test('a managed path is told from its base, which must be a real folder', () => {
  // In order: a base that does not exist, a target equal to its base, and a null character, which
  // file system calls reject. Even that last one comes back as a reason, not as an exception.
  const rows: [base: string, target: string, reason: RegExp][] = [
    [join(dataRoot, 'none'), join(dataRoot, 'none', 'x'), /is unavailable/],
    [dataRoot, dataRoot, /must resolve inside/],
    [dataRoot, join(dataRoot, 'x\0'), /could not be verified/],
  ];
  for (const [base, target, reason] of rows) {
    const validation = validateCanonicalManagedPath(base, target);
    assert.match(validation.ok ? 'accepted' : validation.reason, reason);
  }
});

test('a link is neither an evidence root nor a base', { skip: noFolderLinks }, () => {
  const link = join(dataRoot, 'link');
  // The first path does not exist yet; the link lies above it. In the second, the base itself is
  // the link.
  const refusals = [
    validateManagedEvidenceRoot(join(link, 'new'), dataRoot),
    validateCanonicalManagedPath(link, join(link, 'case')),
  ];
  assert.match(JSON.stringify(refusals), /cannot contain reparse points.*cannot be a reparse/);
});

describe('a managed folder', () => {
  test('may be deleted with everything in it only while it has its marker', () => {
    const folder = ensureManagedDirectory(join(dataRoot, 'evidence', 'old'));
    assert.equal(assertSafeManagedDelete(folder, dataRoot), folder);
    // The path is still valid, so the missing marker alone now blocks the deletion.
    fs.rmSync(join(folder, '.qel-managed'));
    assert.throws(() => assertSafeManagedDelete(folder, dataRoot), {
      code: 'UNSAFE_DELETE',
      message: `Unsafe delete blocked: ${folder} is missing .qel-managed`,
    });
    // Refused for where it lies, before any marker is looked for.
    assert.throws(() => assertSafeManagedDelete(join(root, 'outside'), dataRoot), { code: 'UNSAFE_DELETE' });
  });

  test('is never made behind a link', { skip: noFolderLinks }, () => {
    assert.throws(() => ensureManagedDirectory(join(dataRoot, 'link', 'new')), {
      details: { reason: 'unsafe_reparse_point', failedPath: join(dataRoot, 'link') },
    });
    // A recursive `mkdirSync` would follow the link and leave `new` here, so the refusal has to
    // come first.
    assert.deepEqual(fs.readdirSync(join(root, 'outside')), ['case']);
  });

  test('gets a marker of its own in place of a link to another file', { skip: noFileLinks }, () => {
    const folder = join(dataRoot, 'evidence');
    const photo = join(root, 'outside', 'case', 'photo.jpg');
    fs.mkdirSync(folder);
    fs.symlinkSync(photo, join(folder, '.qel-managed'));
    // The marker is examined without following links, so a link to a regular file does not count
    // as one.
    assert.equal(hasManagedMarker(folder), false);
    ensureManagedDirectory(folder);
    assert.equal(hasManagedMarker(folder), true);
    assert.match(fs.readFileSync(join(folder, '.qel-managed'), 'utf8'), /^managed=\d{4}-.*Z\n$/);
    // Removing the marker removes the link and not the photo. Writing through the link would have
    // replaced the photo's content.
    assert.equal(fs.readFileSync(photo, 'utf8'), 'photo');
  });
});

describe('an evidence root from outside', () => {
  // A function, because `dataRoot` has no value until `beforeEach` has run.
  const target = () => join(dataRoot, 'evidence-custom', 'outside');

  test('is copied whole, again over an interrupted copy, and stays as it is', async () => {
    const photo = join(root, 'outside', 'case', 'photo.jpg');
    // In seconds, so the copy must show 1,000,000 milliseconds.
    fs.utimesSync(photo, 1000, 1000);
    const copy = join(target(), 'case', 'photo.jpg');
    fs.mkdirSync(join(target(), 'case'), { recursive: true });
    // Stands for a run that stopped midway: a partial, read-only copy. It has to be removed first,
    // since the copy is written with `wx`, which fails on an existing file.
    fs.writeFileSync(copy, 'ph', { mode: 0o400 });

    const { migrated } = await migrateLegacyEvidenceRoot({
      currentRoot: join(root, 'outside'),
      targetRoot: target(),
      platform: 'win32',
    });
    assert.equal(migrated, true);
    assert.deepEqual([fs.readFileSync(copy, 'utf8'), fs.statSync(copy).mtimeMs], ['photo', 1_000_000]);
    assert.equal(fs.readFileSync(photo, 'utf8'), 'photo');
    // Only the copy becomes read-only; the original keeps its permissions.
    assert.deepEqual([copy, photo].map(isReadOnly), [true, false]);
    assert.equal(hasManagedMarker(target()), true);
  });

  test('that is missing, or the new one under another name, leaves the new one ready', {
    skip: noFolderLinks,
  }, async () => {
    // The alias does not exist when the loop starts, because its target is made by the first
    // migration. The end of each pass sets it up, and the third pass uses it.
    for (const currentRoot of [join(root, 'none'), target(), join(root, 'alias')]) {
      const { migrated } = await migrateLegacyEvidenceRoot({ currentRoot, targetRoot: target() });
      assert.deepEqual([migrated, fs.readdirSync(target())], [false, ['.qel-managed']]);
      // Removes only the link. `force` covers the first pass, when there is none yet.
      fs.rmSync(join(root, 'alias'), { force: true });
      fs.symlinkSync(target(), join(root, 'alias'), 'junction');
    }
  });

  test('that holds the new one is refused, also behind a link', { skip: noFolderLinks }, async () => {
    // By its text, the alias does not contain the target; only its real path, `root`, shows that
    // it does.
    fs.symlinkSync(root, join(root, 'alias'), 'junction');
    for (const currentRoot of [root, dataRoot, join(root, 'alias')]) {
      const migration = migrateLegacyEvidenceRoot({ currentRoot, targetRoot: target() });
      await assert.rejects(migration, { code: 'UNSAFE_EVIDENCE_ROOT' });
    }
    // The marker is there because the new root is made before the two paths are compared; no
    // evidence was copied.
    assert.deepEqual(fs.readdirSync(target()), ['.qel-managed']);
  });

  test('is not copied through a link in the new one', { skip: noFolderLinks }, async () => {
    fs.mkdirSync(target(), { recursive: true });
    fs.mkdirSync(join(root, 'victim'));
    // The new root itself passes. The copy fails one level down, when it reaches `case` and finds
    // a link where a folder should be.
    fs.symlinkSync(join(root, 'victim'), join(target(), 'case'), 'junction');
    const migration = migrateLegacyEvidenceRoot({ currentRoot: join(root, 'outside'), targetRoot: target() });
    await assert.rejects(migration, { code: 'QEL_CASE_PURGE_ARTIFACT_FAILED' });
    // The refusal comes before anything is written through the link.
    assert.deepEqual(fs.readdirSync(join(root, 'victim')), []);
  });
});
