/** `HOME` works in a workspace whose database names files on another computer. */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { openQelDb } from '../../app/src/db/qel-db.ts';
import { fillWorkspace, openRestoreHost, writeFile } from '../backup/restore-host.ts';

const [home = ''] = process.argv.slice(2);
const SHARE = '//fs-server/share';
let host = await openRestoreHost(home);
await fillWorkspace(host);
// Closed before the rows are planted, so that no host is running while its database and journals
// are changed.
await host.close();

const { db } = openQelDb({ dbPath: join(host.dataDir, 'qel.sqlite') });
const photo = `${SHARE}/_physical/ev-20/photo.png`;
const sha256 = 'a'.repeat(64);
/**
 * The photo of item 20 is named in the item's row and again in this log entry, so reading either
 * leads to the share.
 */
const attached = JSON.stringify({ evidenceId: 20, filePath: photo, sha256 });
const vehicles = JSON.stringify([{ _qelEntityId: 'v-1', photoOriginalPath: `${SHARE}/van.jpg` }]);
// Case 2 is new, whereas case 1 must exist already from `fillWorkspace`. The UPDATE has no WHERE,
// so both cases get the vehicle whose photo is on the share.
db.exec(`
  INSERT INTO cases (id, case_no, status, archived) VALUES (2, 'C-2', 'Archived', 1);
  INSERT INTO evidence (id, case_id, item_type, original_name, path, image_path, attachment_path) VALUES
    (10, 1, 'file', 'a.txt', '${SHARE}/a.txt', NULL, NULL),
    (20, 1, 'physical', 'Phone', NULL, '${photo}', '${SHARE}/receipt.pdf'),
    (30, 2, 'file', 'b.txt', '${SHARE}/b.txt', '${photo}', NULL);
  INSERT INTO logs (ts, level, category, case_id, message, meta_json) VALUES
    ('2025-01-01', 'Audit', 'Evidence', 1, 'Physical evidence photo attached: Phone', '${attached}');
  INSERT INTO case_people (id, case_id, photo_original_path) VALUES (1, 1, '${SHARE}/ana.jpg');
  UPDATE cases SET vehicles_json = '${vehicles}';
  INSERT INTO packages (id, case_id, name, created_at, file_path) VALUES
    (1, 1, 'One', '', '${SHARE}/one.zip'), (2, 2, 'Two', '', '${SHARE}/two.zip');
  INSERT INTO recon_sessions (id, case_id) VALUES (1, 1);
  INSERT INTO recon_sources (id, session_id, file_path, file_hash) VALUES (1, 1, '${SHARE}/log.csv', '${sha256}');
  INSERT INTO recon_clips (id, session_id, file_path) VALUES (1, 1, '${SHARE}/clip.mp4')`);
db.close();
// Everybody can write journals, too, which the next start finishes.
const version = 1;
const forged = {
  version,
  operationId: 'x',
  caseId: 99,
  evidenceId: 99,
  pid: 1,
  processStartedAt: '2025-01-01',
};
/**
 * Each kind names the share in another form: a folder, a row with its roots, a move from one path
 * to another, and a list of paths.
 */
const journals: Readonly<Record<string, object>> = {
  'case-purge': { entries: [], managedCaseDirectory: `${SHARE}/evidence/C-9` },
  'evidence-remove': { row: { path: `${SHARE}/a.txt` }, managedRoots: [SHARE] },
  'evidence-rename': {
    evidenceId: 10,
    caseId: 1,
    sourcePath: `${SHARE}/a.txt`,
    destinationPath: `${SHARE}/b.txt`,
  },
  'recon-remove': { paths: [`${SHARE}/log.csv`] },
};
for (const [kind, journal] of Object.entries(journals)) {
  // The journal's own fields are spread last and win: the rename has `evidenceId` 10 and `caseId`
  // 1, which exist, instead of the 99 of `forged`. The kind also names the folder, as in
  // `.evidence-rename-journal/x.json`.
  writeFile(join(host.dataDir, `.${kind}-journal/x.json`), JSON.stringify({ ...forged, kind, ...journal }));
}

host = await host.restart(); // The sign-in looks for the files of all items.
const [file, item] = [
  { caseId: 1, evidenceId: 10 },
  { caseId: 1, evidenceId: 20 },
];
const person = { caseId: 1, entityType: 'person', entityKey: 1 };
/**
 * The order matters, since a removed row can no longer lead anything to its path: the removals
 * stand towards the end, and `db:reset` is last. The third element is the name, below `home`, that
 * is chosen as the place to save.
 */
const requests: readonly (readonly [channel: string, payload?: object, savedAs?: string])[] = [
  ['evidence:library'],
  ['evidence:hash', file],
  ['evidence:rename', { ...file, newName: 'x' }],
  ['evidence:saveAs', file],
  ['evidence:package', { caseId: 1, evidenceIds: [10], name: 'x' }, 'a.zip'],
  ['evidence:exportSelected', { caseId: 1, evidenceIds: [10] }, 'b.zip'],
  ['evidence:getImageDataUri', item],
  ['evidence:custodyPdf', item, 'c.pdf'],
  ['caseEntityPhoto:get', person],
  ['recon:clipPlaybackUrl', { clipId: 1 }],
  ['recon:sourceGetPreview', { sourceId: 1 }],
  ['recon:parseSource', { sessionId: 1, sourceId: 1 }],
  ['exports:reveal', { filePath: `${SHARE}/one.zip` }],
  ['case:verifyExport', { packageId: 1 }],
  ['db:backupReadiness'],
  ['db:backup', {}, 'backup.zip'],
  ['evidence:remove', file],
  ['case:exportFull', { caseId: 1, options: { includeRecon: true } }, 'package'],
  ['caseEntityPhoto:set', { ...person, remove: true }],
  ['recon:clipRemove', { clipId: 1 }],
  ['recon:sourceRemove', { sourceId: 1 }],
  ['package:delete', { caseId: 1, packageId: 1 }],
  ['case:purge', { caseId: 2 }],
  ['db:reset'],
];
// Only now, since the sign-in would ask whether to copy the evidence from there.
const colleague = openQelDb({ dbPath: join(host.dataDir, 'qel.sqlite') });
// Written through a second connection while the host is running. From here on the evidence root
// itself lies on the share.
colleague.setSetting('storage', { useCustomEvidenceRoot: true, evidenceRoot: `${SHARE}/evidence` });
colleague.db.close();
for (const [channel, payload, savedAs] of requests) {
  // Has to be set before the request is sent, because the request is what asks for a place.
  if (savedAs) host.choose(join(home, savedAs));
  // A rejection must not end the loop, or the later requests would never be tried. The noted looks
  // count here, not the answers.
  await host.ask(channel, payload).catch(() => {}); // Most are refused.
}
await host.close();
// A deliberate look at the share, after the host has closed. It is the one entry that the test
// expects, and without it an empty record could also mean that nothing was being noted.
existsSync(`${SHARE}/noted`);
// Ends the process even if something still keeps the event loop alive.
process.exit(0);
