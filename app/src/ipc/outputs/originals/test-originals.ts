/*
 * Puts real files and matching database rows in place for tests of original checks, and runs a
 * package capture over them. The workspace writes files below its evidence root and stores rows
 * that carry their hashes. `capturePackage` then builds the inventory of case 1 from that same
 * database and captures it, so rows that a test wants included must exist before that call.
 * Closing the database and disposing of the captures are registered on the test context.
 */
import { createHash } from 'node:crypto';
import { copyFileSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import type { TestContext } from 'node:test';
import type { EvidenceRow } from '../../../db/evidence/evidence-statements.ts';
import type { EntityPhotoType } from '../../../shared/cases/entity-photo.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { addMapWorkspace, type ExportWorkspace, openExportWorkspace } from '../test-export.ts';
import { capturePackageOriginals, type PackageOriginalsRequest } from './package-originals.ts';
import { buildReportOriginalInventory, type InventoryRequest } from './report-original-inventory.ts';

export const hashOf = (content: string | Buffer): string =>
  createHash('sha256').update(content).digest('hex');

/** For tests: an export workspace whose case 1 can be given originals. Paths count from the evidence root. */
export function openOriginalsWorkspace(t: Pick<TestContext, 'after'>, root?: string) {
  const workspace = openExportWorkspace(root);
  const { db, state } = workspace;
  addMapWorkspace(workspace);
  t.after(() => db.db.close());

  // The content defaults to the name, so files with different names get different bytes and
  // hashes. An existing file is overwritten, which lets a test change an original after its row
  // was stored.
  function write(name: string, content: string | Buffer = name): string {
    const path = join(state.evidenceRoot, name);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, content);
    return path;
  }

  // The columns come from the keys of the row, and the values are bound by name: `{ a: 2 }`
  // becomes `(case_id,a) VALUES (:case_id,:a)`. A `case_id` in `given` wins over the 1.
  function insert(table: string, given: object): number {
    const row = { case_id: 1, ...given };
    const columns = Object.keys(row);
    const sql = `INSERT INTO ${table} (${columns}) VALUES (${columns.map((column) => `:${column}`)})`;
    return Number(db.db.prepare(sql).run(row).lastInsertRowid);
  }

  /** Stores a file that matches its baseline, unless `row` says otherwise. */
  const addFile = (name: string, row: Partial<EvidenceRow> = {}, content: string | Buffer = name): number =>
    insert('evidence', {
      item_type: 'file',
      original_name: name,
      stored_name: name,
      path: write(`C-1/${name}`, content),
      sha256_hash: hashOf(content),
      ...row,
    });

  /** Gives a party a photo as the intake does. Returns the original's path. */
  function setPhoto(type: EntityPhotoType, key: number | string, content: string | Buffer = 'photo'): string {
    // Type and key alone make up the folder, so a second photo for the same party overwrites the
    // first file.
    const originalPath = write(`C-1/_entity-photos/${type}/${key}/photo.png`, content);
    const [sha256, sizeBytes, now] = [hashOf(content), content.length, isoNow()];
    const intake = { sha256, sizeBytes, startedAt: now, completedAt: now, operationId: 'intake' };
    const photo = { originalPath, originalHash: sha256, originalSize: sizeBytes, originalName: 'photo.png' };
    const verifiedIntake = { ...intake, version: 1, sourceKind: 'received_upload_bytes' } as const;
    db.setCaseEntityPhoto(
      1,
      type,
      key,
      { ...photo, thumbnail: 'data:', originalMime: 'image/png', verifiedIntake },
      'Ana',
    );
    return originalPath;
  }

  return { ...workspace, write, insert, addFile, setPhoto };
}

export type OriginalsWorkspace = ReturnType<typeof openOriginalsWorkspace>;

/** For tests: the originals of a package of case 1, and its copies into the output folder. */
export async function capturePackage(
  t: Pick<TestContext, 'after'>,
  ws: ExportWorkspace,
  {
    selection = { evidenceIds: [], entities: [] },
    ...given
  }: Partial<PackageOriginalsRequest> & Partial<Pick<InventoryRequest, 'selection'>>,
) {
  // A given `assertCurrent` serves twice: as the owner check of the inventory, and through
  // `...given` as the check of the capture.
  const { assertCurrent: assertOwner = () => {} } = given;
  const scope = { db: ws.db, caseId: 1, dataRoot: ws.context.dataDir };
  const originals = await capturePackageOriginals({
    admit: () => {},
    caseId: 1,
    inventory: await buildReportOriginalInventory({
      ...scope,
      selection,
      assertOwner,
      refusedChanges: 'originals',
    }),
    estimatedOutputBytes: 0,
    // These defaults let everything pass. `given` is spread last, so a test can replace them, and
    // even the inventory.
    async revalidate() {},
    assertCurrent() {},
    ...given,
  });
  t.after(() => originals.captures.dispose());
  const times = { startedAt: '2026-01-01T00:00:00.000Z', completedAt: '2026-01-01T00:00:01.000Z' };
  async function copy(source: string, destPath = join(ws.outputFolder, basename(source))) {
    copyFileSync(source, destPath);
    // Hash and size are taken from the destination after the copy, so `acceptCopy` is told of the
    // bytes that were written there.
    const bytes = readFileSync(destPath);
    const copied = { hash: hashOf(bytes), sizeBytes: bytes.length };
    originals.acceptCopy(source, copied, { destPath, ...times });
    return copied;
  }
  return { originals, copy };
}
