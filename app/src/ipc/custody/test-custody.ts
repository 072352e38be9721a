/*
 * Sets up an evidence item whose three files, database row and audit log agree, so that a test can
 * then break one of them. A file's content is the name of its role, which lets the expected hash
 * be computed from that name without reading the file. The returned set and logPhoto change the
 * records afterwards, and the database closes when the test ends.
 */
import { createHash } from 'node:crypto';
import fs from 'node:fs';
import { dirname, join } from 'node:path';
import type { TestContext } from 'node:test';
import { openExportWorkspace } from '../outputs/test-export.ts';

export const sha256Of = (text: string): string => createHash('sha256').update(text).digest('hex');

/** For tests: item 1 of case 1 with a primary file, an attachment and a photo, which all match their baselines. */
export function openCustodyItem(t: TestContext) {
  const workspace = openExportWorkspace();
  const { db, state } = workspace;
  t.after(() => db.db.close());

  /** Each file holds the name of its role. */
  function write(role: string, folder: string): string {
    const path = join(state.evidenceRoot, folder, role);
    fs.mkdirSync(dirname(path), { recursive: true });
    fs.writeFileSync(path, role);
    return path;
  }
  const paths = {
    primary: write('primary', 'C-1'),
    attachment: write('attachment', '_physical/ev-1'),
    photo: write('photo', '_physical/ev-1'),
  };
  db.db
    .prepare(`
      INSERT INTO evidence (id, case_id, item_type, original_name, stored_name, created_at, path, sha256_hash,
        attachment_path, attachment_hash, image_path)
      VALUES (1, 1, 'evidence_file', 'Phone', 'Phone', '2026-03-05', ?, ?, ?, ?, ?)`)
    .run(paths.primary, sha256Of('primary'), paths.attachment, sha256Of('attachment'), paths.photo);

  // The inserted row holds hashes for the primary file and the attachment, but just a path for the
  // photo. The photo's hash is recorded here, in the entry's meta.
  const logPhoto = () =>
    db.addLog({
      level: 'Audit',
      category: 'Custody',
      caseId: 1,
      message: 'Physical evidence photo attached: Phone',
      meta: { evidenceId: 1, mediaType: 'photo', filePath: paths.photo, sha256: sha256Of('photo') },
    });
  logPhoto();
  // Without a WHERE clause this changes all rows of the table, not just item 1.
  const set = (column: string, value: string | null) =>
    db.db.prepare(`UPDATE evidence SET ${column} = ?`).run(value);
  return { ...workspace, paths, logPhoto, set };
}

export type CustodyItem = ReturnType<typeof openCustodyItem>;
