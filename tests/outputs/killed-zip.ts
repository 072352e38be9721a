/** Exports one file as a ZIP, and is killed when the finished archive is about to leave its build folder. */
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { dirname, join } from 'node:path';
import { openExportWorkspace } from '../../app/src/ipc/outputs/test-export.ts';
import { exportCompressedFiles } from '../../app/src/ipc/outputs/zips/compressed-files-export.ts';
import { exportSelectedIn } from '../../app/src/ipc/outputs/zips/test-zips.ts';
import { BUILD_NAMES } from '../../app/src/ipc/outputs/zips/zip-staging.ts';
import { die } from '../kill-at-change.ts';

const [root = '', route] = process.argv.slice(2);
const workspace = openExportWorkspace(root);
const path = join(workspace.state.evidenceRoot, 'C-1', 'a.txt');
fs.mkdirSync(dirname(path), { recursive: true });
fs.writeFileSync(path, 'a');
workspace.db.db
  .prepare(
    `INSERT INTO evidence (id, case_id, item_type, stored_name, size_bytes, path, sha256_hash)
     VALUES (1, 1, 'file', 'a.txt', 1, ?, ?)`,
  )
  .run(path, createHash('sha256').update('a').digest('hex'));

/**
 * Kept before the property is replaced, because the replacement would otherwise call itself
 * without end.
 */
const { renameSync } = fs;
// Only a rename whose source ends with the archive's build name ends the process. Other renames go
// through, so the export can get that far.
fs.renameSync = (from, to) => (String(from).endsWith(BUILD_NAMES.archive) ? die() : renameSync(from, to));
// Named imports of renameSync in other modules see the replacement only after this call, so it
// must come before the export starts.
syncBuiltinESMExports();

if (route === 'selected') await exportSelectedIn(workspace, [1]);
else await exportCompressedFiles(workspace.context, { caseId: 1, evidenceIds: [1] }, workspace.call);
// Ends the process at once, without waiting for handles that the workspace may still hold open.
process.exit(0);
