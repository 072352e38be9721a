import assert from 'node:assert/strict';
import { mkdirSync, readFileSync, renameSync, statSync, utimesSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { test } from 'node:test';
import { readRecord } from '../../shared/values/read.ts';
import { dirSizeBytes, runFileJob } from '../../utils/files/index.ts';
import { hashOf } from '../outputs/originals/test-originals.ts';
import { exportSelectedIn } from '../outputs/zips/test-zips.ts';
import { openPackageWorkspace } from './full-export/test-package.ts';
import { provePackages } from './prove-packages.ts';

test('a purge deletes the packages of its case, and no other file that a row names', async (t) => {
  const ws = openPackageWorkspace(t);
  const { db, outputFolder, context } = ws;
  const evidenceIds = ['manifest.json', 'Integrity_Notice.json'].map((name) =>
    ws.addFile(name, { size_bytes: 2 }, '{}'),
  );
  const sections = { includeReport: false, includeTimeline: false };
  for (const options of [
    { packagePassword: 'twelve characters' },
    { compress: false },
    {},
    {},
    { compress: false },
  ]) {
    await ws.save({ ...sections, ...options });
  }
  const [extended = '', written = ''] = db.listPackages(1).map(({ filePath }) => filePath);
  writeFileSync(join(extended, 'notes.txt'), 'my own');

  /** As a colleague can write it who has read the log. */
  const plant = (path: string) => {
    const isFolder = statSync(path).isDirectory();
    ws.insert('packages', {
      file_path: path,
      package_hash: isFolder ? null : hashOf(readFileSync(path)),
      size_bytes: statSync(path).size,
    });
  };
  const report = join(outputFolder, 'report.pdf');
  writeFileSync(report, 'private');
  const backup = join(outputFolder, 'backup.zip');
  const destZipPath = `${outputFolder}.zip`;
  await runFileJob('zipDirectory', { sourceDir: outputFolder, destZipPath });
  renameSync(destZipPath, backup);
  ws.state.chosenPath = join(outputFolder, 'selected.zip');
  await exportSelectedIn({ ...ws, dialogs: [] }, evidenceIds, false);
  for (const path of [report, backup, ws.state.chosenPath]) plant(path);
  const { zipPath } = await ws.save({ ...sections, includeManifest: false });
  const received = join(outputFolder, 'received.zip'); // From another office, and no log tells its hash.
  renameSync(zipPath, received);
  ws.insert('packages', { file_path: received, size_bytes: statSync(received).size });
  const album = join(outputFolder, 'album');
  mkdirSync(album);
  writeFileSync(join(album, 'photo.jpg'), 'private');
  ws.insert('packages', { file_path: album, size_bytes: await dirSizeBytes(album) });

  db.db.exec("UPDATE cases SET status = 'Archived', archived = 1");
  const provenPackages = await provePackages(context.dataDir, db.listPackages(1));
  utimesSync(written, 0, 0); // Somebody has written to it since.
  const result = db.purgeCase(1, 'Ana', { provenPackages });
  assert.ok(result.ok);
  const kept = result.preservedArtifacts.map((one) => {
    const { targetPath, reason } = readRecord(one);
    return [basename(String(targetPath)), reason];
  });
  assert.deepEqual(
    new Map(kept as [string, string][]),
    new Map([
      [basename(extended), 'unproven_package'],
      [basename(written), 'changed_package'],
      ['report.pdf', 'unproven_package'],
      ['backup.zip', 'unproven_package'],
      ['selected.zip', 'unproven_package'],
      ['received.zip', 'unproven_package'],
      ['album', 'unproven_package'],
    ]),
  );
  assert.deepEqual(ws.published(), kept.map(([name]) => name).sort());
});
