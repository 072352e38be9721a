/*
 * Tests what becomes of stored evidence paths when the evidence root changes. migrateCustodyMedia
 * copies an item's photos and attached file to the new root, checks the copies and then moves the
 * pointers. rewriteEvidencePaths points rows at files that already lie under the new root, and
 * verifyRestoredEntityPhotos checks the photos of people and vehicles against their stored hashes.
 * The tests prepare files under root or otherRoot, run one of these, and compare pointers,
 * baselines and audit rows. Where a second run must change nothing, countWrites proves it.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { describe, test } from 'node:test';
import Database from 'better-sqlite3-multiple-ciphers';
import { alterOriginal, isReadOnly } from '../../../../tests/alter-original.ts';
import { noFolderLinks } from '../../../../tests/lacking.ts';
import { sha256 } from '../../db/cases/embedded-records.ts';
import { ATTACHED_MESSAGES, pathKey } from '../../db/custody/baseline-records.ts';
import { readEntityPhotoRelocations, relocatedRecords } from '../../db/custody/entity-photo-relocations.ts';
import type { EvidenceMedia } from '../../db/evidence/evidence-records.ts';
import { openQelDb } from '../../db/qel-db.ts';
import { type MigrationOptions, migrateCustodyMedia } from './custody-media-migration.ts';
import { verifyRestoredEntityPhotos } from './restored-entity-photos.ts';
import { type MediaWorkspace, openMediaWorkspace, writeFile } from './test-media.ts';

const folderIn = (root: string) => join(root, '_physical', 'ev-1');

/**
 * This sets the pointers without an audit row, so a photo has a recorded history only if
 * recordPhoto wrote one.
 */
const setMedia = ({ db }: MediaWorkspace, media: EvidenceMedia) =>
  db.unaudited('test', () => db.setEvidenceMedia(1, media));

/** Item 1 has had the photos "first" and "second". */
function openWithPhotos() {
  const workspace = openMediaWorkspace();
  // The order matters: "second" is recorded last and becomes the current photo, while "first" is
  // known only from its audit row.
  for (const name of ['first', 'second'])
    recordPhoto(workspace, writeFile(join(folderIn(workspace.root), name), name));
  fs.mkdirSync(workspace.otherRoot);
  return workspace;
}

/**
 * The helper files contain their own name, so the hash of the name is the right hash of the
 * content. Tests pass another hash to create a conflict or a missing value.
 */
function recordPhoto(workspace: MediaWorkspace, filePath: string, hash = sha256(basename(filePath))): void {
  const meta = { evidenceId: 1, mediaType: 'photo', filePath, sha256: hash };
  const message = ATTACHED_MESSAGES.photo;
  workspace.db.addLog({ level: 'Audit', category: 'Custody', caseId: 1, message, meta });
  setMedia(workspace, { imagePath: filePath });
}

/**
 * The options are spread last, so a test can put its own copy or hash function in place.
 */
const migrate = ({ db, otherRoot }: MediaWorkspace, options?: Partial<MigrationOptions>) =>
  migrateCustodyMedia({ db, evidenceRoot: otherRoot, ...options });

test('every version moves with its baseline, and the next sign-in neither reads nor writes', async () => {
  const workspace = openWithPhotos();
  const { db, row, otherRoot, outputFolder, baseline, audit, countWrites } = workspace;
  // The attached file starts outside the evidence root and must still be brought into the item's
  // folder.
  const attachmentPath = writeFile(join(outputFolder, 'receipt'), 'receipt');
  setMedia(workspace, { attachmentPath, attachmentHash: sha256('receipt') });
  // Archiving makes the case read-only for users, but its media must still move.
  db.db.exec("UPDATE cases SET archived = 1, status = 'Archived'");

  // The count is of items, not files: three files move here and migrated is 1.
  assert.deepEqual(await migrate(workspace, { platform: 'win32' }), { migrated: 1, failures: [] });
  const moved = fs.readdirSync(folderIn(otherRoot));
  assert.deepEqual(moved, ['first', 'receipt', 'second']);
  assert.ok(moved.every((name) => isReadOnly(join(folderIn(otherRoot), name))));
  assert.equal(row().image_path, join(folderIn(otherRoot), 'second'));
  assert.equal(row().attachment_path, join(folderIn(otherRoot), 'receipt'));
  assert.deepEqual([baseline('photo').hash, baseline('photo').issue], [sha256('second'), null]);
  assert.deepEqual(audit('relocated with original')[0].filenames, ['first', 'second', 'receipt']);

  const writes = countWrites();
  // The hash function fails as soon as it is called, so this run passes only if it hashes nothing.
  assert.deepEqual(await migrate(workspace, { hashFile: () => assert.fail() }), {
    migrated: 0,
    failures: [],
  });
  assert.equal(countWrites(), writes);

  // "first" is no longer the current photo, and an ordinary run wouldn't read it again. A run
  // without the fallback does, and so finds the change.
  alterOriginal(join(folderIn(otherRoot), 'first'), 'changed');
  const restore = async () =>
    (await migrate(workspace, { allowRecordedSourceFallback: false })).failures[0]?.reason ?? '';
  assert.match(await restore(), /does not match/);
  fs.rmSync(join(folderIn(otherRoot), 'first'));
  assert.match(await restore(), /original is missing/, 'a restore takes nothing from the old root');
});

describe('an item that cannot be moved with certainty keeps its pointers:', () => {
  const old = ({ root }: MediaWorkspace, name: string) => join(folderIn(root), name);
  // Each pair holds the expected reason and the damage that causes it. For the conflict, "first"
  // is recorded once with its own hash and again with that of "other". "gone" has a pointer but
  // neither a file nor an audit row, while "new" has a file whose hash matches no record.
  const cases: [RegExp, (workspace: MediaWorkspace) => unknown][] = [
    [/does not match/, (one) => writeFile(old(one, 'first'), 'changed')],
    [/does not match/, (one) => writeFile(join(folderIn(one.otherRoot), 'second'), 'another file')],
    [/original is missing/, (one) => fs.rmSync(old(one, 'first'))],
    [/EV-1 has conflicting/, (one) => recordPhoto(one, old(one, 'first'), sha256('other'))],
    [/no valid recorded SHA-256/, (one) => recordPhoto(one, old(one, 'third'), '')],
    [/filename is invalid/, (one) => recordPhoto(one, old(one, 'a:b'))],
    [/outside its managed/, (one) => recordPhoto(one, join(one.root, 'third'))],
    [/unresolved/, (one) => setMedia(one, { imagePath: old(one, 'gone') })],
    [/ambiguous/, (one) => setMedia(one, { imagePath: writeFile(old(one, 'new'), 'new') })],
    [/unsafe/, (one) => fs.symlinkSync(one.outputFolder, join(one.otherRoot, '_physical'), 'junction')],
  ];
  for (const [reason, damage] of cases) {
    // The reason doubles as the test's name and as the key for skipping: only the "unsafe" case
    // needs a folder link.
    test(reason.source, { skip: reason.source === 'unsafe' && noFolderLinks }, async () => {
      const workspace = openWithPhotos();
      damage(workspace);
      // The row is read after the damage, because some cases change the pointer themselves. The
      // comparison then covers the migration alone.
      const before = workspace.row();
      assert.match((await migrate(workspace)).failures[0]?.reason ?? '', reason);
      assert.deepEqual(workspace.row(), before);
    });
  }
});

test('a bad copy is discarded, an edit during the copies is kept, and the next run finishes', async () => {
  const workspace = openWithPhotos();
  // An empty string means that the run reported no failure.
  const reasonWith = async (copyFileAndHash: (from: string, to: string) => Promise<unknown>) =>
    (await migrate(workspace, { copyFileAndHash })).failures[0]?.reason ?? '';
  // The copy function writes wrong content and doesn't throw, so the hash check has to notice it.
  assert.match(await reasonWith(async (_, to) => writeFile(to, 'damaged')), /does not match/);
  // The error's message is the source path, but the reported reason must begin with a general
  // text.
  assert.match(
    await reasonWith((from) => Promise.reject(new Error(from))),
    /^Custody media relocation failed/,
  );
  // Neither failed run may leave a copy or a staging folder at the destination.
  assert.deepEqual(fs.readdirSync(folderIn(workspace.otherRoot)), []);

  // "renamed" has no audit row, but its content is that of "first", whose hash is on record. That
  // is enough to identify it, unlike "new" in the cases above.
  const imagePath = writeFile(join(folderIn(workspace.root), 'renamed'), 'first');
  const edit = () => setMedia(workspace, { imagePath });
  // The pointer changes after a copy has been made but before the run can store its own, so the
  // user's edit must win.
  assert.match(await reasonWith((from, to) => fs.promises.copyFile(from, to).then(edit)), /changed during/);
  // Here the copy function fails if called, so success means that the copies from the interrupted
  // run were used again. The pointer then goes to "first", the recorded file with the same
  // content.
  assert.equal(await reasonWith(() => assert.fail()), '');
  assert.equal(workspace.row().image_path, join(folderIn(workspace.otherRoot), 'first'));
});

test('two sign-ins at once both find the item moved', async () => {
  const workspace = openWithPhotos();
  // Neither run is awaited before the other starts. The single audit row below shows that the
  // second one to finish accepted the move without recording it again.
  const results = await Promise.all([migrate(workspace), migrate(workspace)]);
  assert.deepEqual(
    results.map(({ failures }) => failures),
    [[], []],
  );
  assert.equal(workspace.audit('relocated with original').length, 1);
});

test('the next run removes the staging folder and the second hard link that a crash left', async () => {
  const workspace = openWithPhotos();
  const folder = folderIn(workspace.otherRoot);
  // First before the pointers have moved, then with the pointers in place.
  for (const [name, migrated] of [
    ['second', 1],
    ['first', 0],
  ] as const) {
    const copy = join(folder, name);
    // force is needed for the first pass, in which the copy doesn't exist yet.
    fs.rmSync(copy, { force: true });
    // The staged file and the copy become two names of one file, with a link count of 2. The count
    // of 1 after the run shows that the staged name was removed and the copy kept.
    fs.linkSync(writeFile(join(folder, '.relocate-a1B2c3', 'media'), name), copy);
    assert.deepEqual(await migrate(workspace), { migrated, failures: [] });
    assert.deepEqual([fs.readdirSync(folder), fs.statSync(copy).nlink], [['first', 'second'], 1]);
  }
});

test('the rewrite gives an item only a file that can be no other', () => {
  const { db, row, root, otherRoot, countWrites } = openMediaWorkspace();
  // The default size of 4 is that of the content "four", so a row fails to match by size only
  // where a test passes another one.
  const add = (storedName: string, sizeBytes = 4, from = root) =>
    db.addEvidence(1, { storedName, sizeBytes, path: join(from, 'C-1', storedName) });
  // U+202E reverses the display of what follows it, so this name reads as "photoexe.jpg" on
  // screen. The file on disk has the same raw name and must be found by it.
  const disguised = 'photo\u202egpj.exe'; // As earlier versions stored it.
  for (const name of ['moved', 'unsized', 'named', disguised, 'Phone', 'newer', 'twice', 'longer'])
    writeFile(join(otherRoot, 'C-1', name), 'four');
  // A recorded size of 0 doesn't rule out the 4-byte file, so "unsized" moves as well.
  const moving = [add('moved'), add('unsized', 0), add(disguised)];
  // This row already points into the new root, but at a file that isn't there. Its stored name
  // leads to the file that is.
  const renamed = db.addEvidence(1, {
    storedName: 'named',
    sizeBytes: 4,
    path: join(otherRoot, 'C-1', 'older'),
  });
  // Each of these has a reason to stay. Item 1 is physical, though a file bears its name. One
  // "newer" row already holds the file that the other would take, and two "twice" rows compete for
  // one file. "longer" is recorded with 3 bytes but has 4 on disk, and "gone" has no file.
  const staying = [
    1,
    add('newer'),
    add('newer', 4, otherRoot),
    add('twice'),
    add('twice'),
    add('longer', 3),
    add('gone'),
  ];
  const before = staying.map(row);

  db.rewriteEvidencePaths(otherRoot);
  for (const id of moving) assert.equal(dirname(row(id).path ?? ''), join(otherRoot, 'C-1'));
  assert.equal(row(renamed).path, join(otherRoot, 'C-1', 'named'));
  assert.deepEqual(staying.map(row), before);
  // The rows that can't be resolved are met again on the next run and must not cause a write each
  // time.
  const writes = countWrites();
  db.rewriteEvidencePaths(otherRoot);
  assert.equal(countWrites(), writes);
});

test('an item whose file was missing, alone or with its folder, finds it as soon as it is back', () => {
  const { db, row, root, otherRoot } = openMediaWorkspace();
  const ids = ['first', 'second'].map((storedName) =>
    db.addEvidence(1, { storedName, path: join(root, 'C-1', storedName) }),
  );
  const foldersNow = () => {
    db.rewriteEvidencePaths(otherRoot);
    // Two steps up from the file, past the case folder, is the root that the row points into.
    return ids.map((id) => dirname(dirname(row(id).path ?? '')));
  };
  assert.deepEqual(foldersNow(), [root, root]);
  writeFile(join(otherRoot, 'C-1', 'first'), '');
  // The case folder is back with one of its two files. The other row must stay as it is, and the
  // earlier failed search must not stop it from being found later.
  assert.deepEqual(foldersNow(), [otherRoot, root]);
  writeFile(join(otherRoot, 'C-1', 'second'), '');
  assert.deepEqual(foldersNow(), [otherRoot, otherRoot]);
});

test('a sign-in that finds every file in place reads the evidence only through indexes', () => {
  const folder = fs.mkdtempSync(join(tmpdir(), 'in-place-'));
  const statements: string[] = [];
  const { db, listCustodyMediaRows, rewriteEvidencePaths } = openQelDb({
    dbPath: join(folder, 'qel.sqlite'),
    // better-sqlite3 passes each statement it runs to verbose, so the list holds the SQL that was
    // really executed.
    openDatabase: (path) => new Database(path, { verbose: (sql) => statements.push(String(sql)) }),
  });
  // Opening the database runs statements of its own, which must not count here.
  statements.length = 0;
  listCustodyMediaRows();
  rewriteEvidencePaths(folder, { rewriteCustodyMedia: false });
  // splice empties the list before the EXPLAIN statements run, as these are logged to it too.
  const plans = statements
    .splice(0)
    .flatMap((sql) => db.prepare<[], { detail: string }>(`EXPLAIN QUERY PLAN ${sql}`).all());
  db.close();
  // The list must match exactly, so a plain "SCAN evidence", which reads the table itself, or a
  // further query on the evidence would fail the test.
  assert.deepEqual(
    plans.map(({ detail }) => detail).filter((detail) => detail.includes('evidence')),
    ['SCAN evidence USING INDEX idx_evidence_media', 'SCAN evidence USING INDEX idx_evidence_folder'],
  );
});

test("the rewrite finds the case's folder by its normalised number, and never leaves the root", () => {
  // The first number writes ü as u with a combining mark and the folder uses the single character,
  // so they meet only after normalisation. The slash in A/1 becomes an underscore. For "..", a
  // matching file does exist, but in the parent of the root, and it must not be used.
  for (const [caseNo, folder, isMoved] of [
    ['Su\u0308d', 'S\u00fcd', true],
    ['A/1', 'A_1', true],
    ['..', '..', false],
  ] as const) {
    const { db, row, root } = openMediaWorkspace();
    const id = db.addEvidence(1, { storedName: 'file', path: '/old/file' });
    db.db.prepare('UPDATE cases SET case_no = ?').run(caseNo);
    const target = writeFile(join(root, folder, 'file'), '');
    db.rewriteEvidencePaths(root);
    assert.equal(row(id).path, isMoved ? target : '/old/file');
  }
});

test('a restored photo keeps its baseline, but is repointed only on request and never through a link', {
  skip: noFolderLinks,
}, () => {
  const { db, row, root, otherRoot, baseline } = openWithPhotos();
  // Through this link the new root seems to hold the photos, although they still lie in the old
  // one.
  fs.symlinkSync(join(root, '_physical'), join(otherRoot, '_physical'), 'junction');
  assert.throws(() => db.rewriteEvidencePaths(otherRoot), /destination is unsafe/);
  // This removes the link and not the folder behind it, which the copy on the next line still
  // needs.
  fs.rmSync(join(otherRoot, '_physical'));
  fs.cpSync(root, otherRoot, { recursive: true });
  db.rewriteEvidencePaths(otherRoot, { rewriteCustodyMedia: false });
  // The copy is in place by now, so the pointer stayed because of the option and not for want of a
  // file.
  assert.equal(row().image_path, join(folderIn(root), 'second'));
  db.rewriteEvidencePaths(otherRoot);
  assert.equal(row().image_path, join(folderIn(otherRoot), 'second'));
  // The hash was recorded for the old path, so the baseline has to follow the photo to its new
  // one.
  assert.deepEqual([baseline('photo').hash, baseline('photo').issue], [sha256('second'), null]);
});

test('photos without a recorded hash move without an audit row', () => {
  const workspace = openMediaWorkspace();
  const { db, row, root, otherRoot, audit } = workspace;
  const photoIn = (from: string) => join(from, 'C-1', '_entity-photos', 'person', '1', 'p.png');
  const [itemPhoto, personPhoto] = [join(folderIn(otherRoot), 'p.png'), photoIn(otherRoot)];
  for (const path of [itemPhoto, personPhoto]) writeFile(path, 'photo');
  // The pointer is set without an audit row, and the person below gets no hash, so there is no
  // recorded value that a relocation could carry over.
  setMedia(workspace, { imagePath: join(folderIn(root), 'p.png') });
  db.db.prepare('INSERT INTO case_people (case_id, photo_original_path) VALUES (1, ?)').run(photoIn(root));

  db.rewriteEvidencePaths(otherRoot);
  assert.deepEqual([row().image_path, db.listEntityPhotoOriginals()[0]?.path], [itemPhoto, personPhoto]);
  assert.deepEqual(audit('relocated'), []);
});

test('entity photos move with one audit row each, and a restore checks them', async () => {
  const { db, root, otherRoot, audit } = openMediaWorkspace();
  const hash = sha256('photo');
  const at = (from: string, owner: string) => join(from, 'C-1', '_entity-photos', owner, 'p.png');
  const owners = ['person/1', 'vehicle/v-1', 'vehicle/v-2'];
  for (const owner of owners) writeFile(at(otherRoot, owner), 'photo');
  db.db
    .prepare(
      'INSERT INTO case_people (id, case_id, photo_original_path, photo_original_hash) VALUES (1, 1, ?, ?)',
    )
    .run(at(root, 'person/1'), hash.toUpperCase());
  // v-1 has a hash and v-2 an empty one. Both photos will move, but v-2 can't be verified.
  const vehicles = [hash, ''].map((photoOriginalHash, index) => ({
    _qelEntityId: `v-${index + 1}`,
    photoOriginalPath: at(root, `vehicle/v-${index + 1}`),
    photoOriginalHash,
  }));
  db.db.prepare('UPDATE cases SET vehicles_json = ?').run(JSON.stringify(vehicles));
  const verify = () => verifyRestoredEntityPhotos(db, otherRoot);
  // The files are already in the new root, but the rows still point to the old one, and that alone
  // is refused.
  await assert.rejects(verify(), /person photo 1 in case C-1 is outside the managed/);

  db.rewriteEvidencePaths(otherRoot);
  assert.deepEqual(
    db.listEntityPhotoOriginals().map(({ path }) => path),
    owners.map((owner) => at(otherRoot, owner)),
  );
  // The person and v-1 pass now, so the check gets as far as v-2.
  await assert.rejects(verify(), /vehicle photo v-2 in case C-1 has no valid stored SHA-256/);
  writeFile(at(otherRoot, 'person/1'), 'changed');
  await assert.rejects(verify(), /person photo 1 .* does not match/);

  const read = (meta: object) => readEntityPhotoRelocations(meta, { caseId: 1, caseNo: 'C-1' });
  const edges = audit('Entity photo relocated').flatMap((meta) => read(meta) ?? []);
  // v-2 is absent because it moved without a hash to record. The person's key is a number and the
  // vehicle's a string, and the reader tells them apart.
  assert.deepEqual(
    edges.map(({ entityKey }) => entityKey),
    [1, 'v-1'],
  );
  const [edge] = edges;
  assert.ok(edge);
  // Each change spoils one thing in a valid record: the case, the type of the key, the set of
  // fields, a target equal to its source, another person's folder, or a path that isn't in its
  // simplest form. One such fault makes the whole record unreadable.
  for (const change of [
    { caseId: 2 },
    { entityKey: '1' },
    { extra: true },
    { toPath: edge.fromPath },
    { toPath: at(otherRoot, 'person/2') },
    { toPath: `${otherRoot}/x/../C-1/_entity-photos/person/1/p.png` },
  ]) {
    assert.equal(read({ entityPhotoRelocations: [{ ...edge, ...change }] }), null, JSON.stringify(change));
  }
  // This offers records for the old path, one per hash, together with the photo's current hash.
  const carry = (current: string, ...hashes: string[]) =>
    relocatedRecords(
      hashes.map((each) => ({ path: pathKey(edge.fromPath), hash: each })),
      edge,
      current,
    );
  // The matching record is carried over to the new path and the empty one is dropped. If the
  // current hash differs, nothing is carried over. A malformed hash gives null, which is distinct
  // from an empty list.
  assert.deepEqual(carry(hash, hash, ''), [{ path: pathKey(edge.toPath), hash }]);
  assert.deepEqual(carry(sha256('other'), hash), []);
  assert.equal(carry(hash, hash, 'malformed'), null);
});
