/*
 * Checks that deleting a package keeps its record and its files in step, and that a changed
 * package is recognised. The deletion tests use a small handmade folder and say themselves whether
 * it is unchanged, so they don't depend on the comparison. The comparison has its own test, which
 * saves real exports and damages them. Results are compared as a pair: the number of records left,
 * then the names left in the output folder.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { pretendFatVolume } from '../../../../tests/fat-volume.ts';
import { openExportWorkspace } from '../outputs/test-export.ts';
import { openPackageWorkspace } from './full-export/test-package.ts';
import { deletePackageWithArtifact } from './package-lifecycle.ts';
import { isPackageUnchanged } from './unchanged-package.ts';

function openWithPackage(t: TestContext) {
  const { db, outputFolder } = openExportWorkspace();
  t.after(() => db.db.close());
  const filePath = join(outputFolder, 'Package');
  fs.mkdirSync(filePath);
  fs.writeFileSync(join(filePath, 'file'), 'text');
  const packageId = db.createPackage(1, { filePath });
  return {
    db,
    filePath,
    // The default stands for a package that was found unchanged; `false` takes the branch for
    // something else at its path.
    remove: (isUnchanged = true) =>
      deletePackageWithArtifact({ dbInst: db, caseId: 1, packageId, actor: 'Ana', isUnchanged }),
    // Hidden names are listed as well, so an empty list also shows that the renamed folder was
    // removed.
    state: () => [db.listPackages(1).length, fs.readdirSync(outputFolder)],
  };
}

for (const isFat of [false, true]) {
  test(`a package goes together with its record${isFat ? ', on FAT' : ''}`, (t) => {
    const { remove, state } = openWithPackage(t);
    if (isFat) pretendFatVolume(t);
    // Array elements are evaluated from left to right, so the state is read after the deletion.
    assert.deepEqual([remove(), state()], [{ ok: true, artifactMissing: false }, [0, []]]);
    assert.deepEqual(remove(), { ok: false, error: 'Package not found.' });
  });
}

test('only the record goes if the package is gone, also when a later package has taken its name', (t) => {
  const gone = openWithPackage(t);
  fs.rmSync(gone.filePath, { recursive: true });
  assert.deepEqual([gone.remove(), gone.state()], [{ ok: true, artifactMissing: true }, [0, []]]);
  const reused = openWithPackage(t);
  // This record has the same path and a higher id, so the folder counts as the later package's.
  // Deleting the first record leaves one record and the folder.
  reused.db.createPackage(1, { filePath: reused.filePath });
  assert.deepEqual(
    [reused.remove(), reused.state()],
    [{ ok: true, artifactMissing: true }, [1, ['Package']]],
  );
});

test('what has taken the place of a package stays, and only the record goes', async (t) => {
  const { remove, state } = openWithPackage(t);
  const { ok, warning } = Object(remove(false));
  assert.deepEqual([ok, state()], [true, [0, ['Package']]]);
  assert.match(warning, /^The package record was deleted\. .* left it there\.$/);
});

test('a package is known by its hash or its manifest', async (t) => {
  const { addFile, save, db } = openPackageWorkspace(t);
  addFile('a.txt');
  // The compressed export is a single file with a recorded hash; the folder has no hash of its own
  // and is checked by its manifest.
  for (const compress of [true, false]) {
    await save({ compress, includeReport: false, includeTimeline: false });
    const [saved] = db.listPackages(1);
    assert.ok(saved);
    const { filePath } = saved;
    assert.equal(await isPackageUnchanged(saved), true, filePath);
    if (!compress) {
      fs.writeFileSync(join(filePath, 'notes.txt'), 'my own');
      assert.equal(await isPackageUnchanged(saved), false, 'with a file of the user');
      // Without this the next check would fail because of the extra file, not because of the
      // changed bytes.
      fs.rmSync(join(filePath, 'notes.txt'));
    }
    const part = compress ? filePath : join(filePath, 'verify_integrity.html');
    const bytes = fs.readFileSync(part);
    // Zeroes everything from byte 99 on and keeps the length, so the size alone can't give the
    // change away.
    fs.writeFileSync(part, bytes.fill(0, 99));
    assert.equal(await isPackageUnchanged(saved), false, 'changed');
    fs.rmSync(filePath, { recursive: true });
    fs.mkdirSync(filePath);
    assert.equal(await isPackageUnchanged(saved), false, 'a new folder');
  }
});

test('a refused or failed deletion leaves record and package as they were', (t) => {
  // The rows stop the deletion at different points. The first three are refused before the folder
  // is renamed; the trigger fails after that, so its row also tests the way back.
  const rows: [sql: (filePath: string) => string, refusal: RegExp][] = [
    [() => "UPDATE cases SET status = 'Archived', archived = 1", /archive/i],
    [() => "UPDATE packages SET file_path = 'Package'", /before the database changed.*relative path/],
    [
      (filePath) => `INSERT INTO cases (id, case_no, status) VALUES (2, 'C-2', 'Active');
        INSERT INTO evidence (case_id, path) VALUES (2, '${join(filePath, 'file')}')`,
      /also used by another/,
    ],
    [
      () => "CREATE TRIGGER refuse BEFORE DELETE ON packages BEGIN SELECT RAISE(ABORT, 'disk full'); END",
      /rolled back: disk full/,
    ],
  ];
  for (const [sql, refusal] of rows) {
    const { db, filePath, remove, state } = openWithPackage(t);
    db.db.exec(sql(filePath));
    // `assert.throws` calls `remove` without arguments, so the package counts as unchanged.
    assert.throws(remove, refusal);
    assert.deepEqual(state(), [1, ['Package']]);
  }
});
