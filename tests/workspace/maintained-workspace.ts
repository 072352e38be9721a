/*
 * Builds a small workspace of two cases, runs maintenance on it, and turns the outcome into lines
 * of text that can be compared. `makeWorkspace` writes files and rows and closes the database
 * again, so that an operation of `MAINTENANCE` can open it anew, either through the `open` it is
 * given or through `openForReset`. `pictureOf` reads the folder and the database directly and
 * needs the workspace closed. Since paths, times and order are taken out, pictures of workspaces
 * in different folders can be equal.
 */
import { lstatSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import Database from 'better-sqlite3-multiple-ciphers';
import { openQelDb, type QelDb } from '../../app/src/db/qel-db.ts';
import type { AttachHandlers, Call } from '../../app/src/ipc/access/call.ts';
import { registerDatabaseResetHandler } from '../../app/src/ipc/backup/database-reset.ts';
import { migrateCustodyMedia } from '../../app/src/ipc/custody/custody-media-migration.ts';
import {
  cleanupQuarantinedWorkspaceResetEntries,
  quarantineWorkspaceResetManifest,
} from '../../app/src/ipc/workspace/recovery/workspace-reset.ts';
import { buildWorkspaceResetManifest } from '../../app/src/ipc/workspace/recovery/workspace-reset-manifest.ts';
import { createSettingsResolver } from '../../app/src/ipc/workspace/settings-resolver.ts';
import { openTestCaseDatabase } from '../../app/src/ipc/workspace/test-case-database.ts';
import { createWorkspaceBootstrap } from '../../app/src/ipc/workspace/workspace-bootstrap.ts';
import type { DbResetResult } from '../../app/src/shared/channels/backup.ts';
import { stampPackage, targetPathKey } from '../../app/src/utils/files/index.ts';

/** Every file that case 1 has, and one of case 2. */
const FILES = {
  primary: 'evidence/CASE-1/report.pdf',
  photo: 'evidence/_physical/ev-2/photo.jpg',
  formerPhoto: 'evidence/_physical/ev-2/former.jpg',
  portrait: 'evidence/CASE-1/_entity-photos/people/1.jpg',
  vehicle: 'evidence/CASE-1/_entity-photos/vehicles/v.jpg',
  package: 'exports/package/manifest.json',
  statement: 'statements/case-1/STM-001/R01/statement.pdf',
  snapshot: 'map-snapshots/case-1/a1.png',
  plan: 'map-plans/case-1/p/plan.png',
  foreign: 'evidence/CASE-2/report.pdf',
} as const;

const HASH = 'a'.repeat(64);

/**
 * Two cases: an archived one with records of every kind, and a closed one that shares a phone number with it. More
 * statements may change them.
 */
export function makeWorkspace(dataDir: string, more = ''): void {
  // Absolute paths, for the evidence, package and portrait rows; the map rows take the relative
  // path from `FILES` as it is.
  const pathOf = (file: keyof typeof FILES) => join(dataDir, FILES[file]);
  // Each file contains its own relative path, so a picture also shows when a file has the content
  // of another.
  for (const file of Object.values(FILES)) {
    mkdirSync(dirname(join(dataDir, file)), { recursive: true });
    writeFileSync(join(dataDir, file), file);
  }
  const dbPath = join(dataDir, 'qel.sqlite');
  const { db } = openQelDb({ dbPath });
  // The second entry is a bare string, so code that walks the vehicles also meets one without an
  // id or a photo.
  const vehicles = JSON.stringify([{ _qelEntityId: 'v', photoOriginalPath: pathOf('vehicle') }, 'old']);
  // Rows come after those they refer to, cases first. Both people have phone 5: the link 'shared'
  // leads from case 2 to that number, which case 2 has itself, whereas 'to it' leads from case 2
  // to a person of case 1. The statement revisions form a chain, 3 superseding 2 and 2 superseding
  // 1. The plan revisions are made from n = 1 and n = 2, where `iif` gives r1 a NULL and r2 the id
  // 'r1'.
  db.exec(`
    INSERT INTO cases (id, case_no, status, archived, vehicles_json) VALUES
      (1, 'CASE-1', 'Archived', 1, '${vehicles}'),
      (2, 'CASE-2', 'Closed', 0, '[]');
    INSERT INTO evidence (id, case_id, path, image_path) VALUES
      (1, 1, '${pathOf('primary')}', NULL), (2, 1, NULL, '${pathOf('photo')}'), (3, 2, '${pathOf('foreign')}', NULL);
    INSERT INTO evidence_custody_events (evidence_id, event_type, actor, resulting_state, created_at)
      VALUES (1, 'received', 'me', 'in_custody', 't');
    INSERT INTO packages (case_id, file_path) VALUES (1, '${dirname(pathOf('package'))}'), (1, '${pathOf('package')}');
    INSERT INTO case_people (id, case_id, phone, photo_original_path) VALUES
      (1, 1, '5', '${pathOf('portrait')}'), (2, 2, '5', NULL);
    INSERT INTO case_statements (
        id, case_id, statement_number, revision_number, supersedes_id, status, recorded_at, created_by, created_at, updated_at)
      VALUES (1, 1, 1, 1, NULL, 'finalized', 't', 'me', 't', 't'), (2, 1, 1, 2, 1, 'finalized', 't', 'me', 't', 't'),
        (3, 1, 1, 3, 2, 'draft', 't', 'me', 't', 't');
    INSERT INTO case_map_workspaces VALUES ('w1', 1, 'A', 1, 'me', 't', 't'), ('w2', 2, 'A', 1, 'me', 't', 't');
    INSERT INTO case_map_artifacts VALUES
      ('a1', 1, 'w1', 1, NULL, '{}', '${FILES.snapshot}', '${HASH}', 9, 'me', 't'),
      ('a2', 1, 'w1', 2, 'a1', '{}', 'p', '${HASH}', 9, 'me', 't');
    INSERT INTO case_map_plan_revisions
      SELECT 'r' || n, 'p', 1, 'w1', n, iif(n = 1, NULL, 'r1'), 'Plan', 'plan.png', '${FILES.plan}', '${HASH}',
        9, 'image/png', 1, 1, 0, 0, 0, 1, 1, 2, 19, 'interior', 'me', 't', NULL
      FROM (SELECT 1 AS n UNION SELECT 2);
    INSERT INTO case_map_workspace_state (workspace_id, case_id, is_locked, current_artifact_id, active_plan_revision_id)
      VALUES ('w1', 1, 1, 'a2', 'r2'), ('w2', 2, 0, NULL, NULL);
    INSERT INTO recon_sessions (id, case_id) VALUES (1, 1);
    INSERT INTO recon_map_clips VALUES (1, 1, 'a1', '', 5, NULL, 0, 't', 't');
    INSERT INTO case_entity_links (id, case_id, source_type, source_id, target_type, target_id) VALUES
      ('own', '1', 'person', '1', 'phone', '5'), ('to it', '2', 'person', '2', 'person', '1'),
      ('shared', '2', 'person', '2', 'phone', '5');
    INSERT INTO logs (ts, level, category, case_id, message) VALUES
      ('t', 'Audit', 'Case', 1, 'Case created'), ('t', 'Audit', 'Case', 2, 'Case created');
    ${more.replaceAll('<data>', withSlashes(dataDir))}`);
  db.close();
  openQelDb({ dbPath }).db.close(); // Completes the rows, as with those of an earlier version.
}

/** What the host's maintenance needs of a workspace. */
export function openForMaintenance(dataDir: string) {
  const caseDb = openTestCaseDatabase(dataDir);
  const settings = createSettingsResolver({
    ensureDb: caseDb.ensureDb,
    getDefaultEvidenceRoot: () => join(dataDir, 'evidence'),
    getDataDir: () => dataDir,
  });
  return {
    dataDir,
    caseDb,
    settings,
    runBootstrapOnce: createWorkspaceBootstrap({
      dataDir,
      caseDb,
      settings,
      migrateCustodyMedia,
      // Consents whatever root is asked about.
      mayCopyRoot: async () => true,
    }),
  };
}

/** The reset as the host answers it. */
export function openForReset(dataDir: string) {
  const context = openForMaintenance(dataDir);
  let answer: ((payload: object, call: Call) => unknown) | undefined;
  // Takes the place of the host's channel registration: it keeps the handler of `db:reset` and
  // drops the rest, so that `reset` can call it without a page.
  const attach = ((_table: object, handlers: Record<string, typeof answer>) => {
    answer = handlers['db:reset'];
  }) as AttachHandlers;
  // Has to come before `reset` is called. Without a stored handler, `answer?.` would give
  // undefined and nothing would be reset.
  registerDatabaseResetHandler({ ...context, attach });
  return { ...context, reset: async () => answer?.({}, { actor: 'ann' } as Call) as Promise<DbResetResult> };
}

/** Maintenance that may be interrupted; `open` opens the case database, as it is by then. */
export const MAINTENANCE = {
  /** Also of a package that was saved beside the workspace. */
  purge(dataDir: string, open: () => QelDb) {
    // For a folder `/x/data` the package is `/x/data.zip`, outside the workspace, which is why
    // `pictureOf` also lists names beside the folder.
    const [{ db, purgeCase }, saved] = [open(), `${dataDir}.zip`];
    writeFileSync(saved, 'package');
    db.prepare('INSERT INTO packages (case_id, file_path) VALUES (1, ?)').run(saved);
    // The stamp is taken once the file is written, and stored under `targetPathKey`, not under the
    // path as it is spelled.
    purgeCase(1, 'ann', { provenPackages: new Map([[targetPathKey(saved), stampPackage(saved)]]) });
  },
  // Case 2 is the closed one; case 1 is archived from the beginning.
  archive: (_dataDir: string, open: () => QelDb) => open().archiveCase(2, 'ann'),
  /** The whole request, with the fresh workspace's start. */
  async resetRequest(dataDir: string) {
    await openForReset(dataDir).reset();
  },
  // The steps of a reset without the request around them. The old entries have to be out of the
  // way before the fresh database is opened, and the cleanup gets exactly what the quarantine
  // returned.
  async reset(dataDir: string, open: () => QelDb) {
    const evidenceRoot = join(dataDir, 'evidence');
    const quarantined = quarantineWorkspaceResetManifest(
      buildWorkspaceResetManifest({ dataDir, evidenceRoot }),
    );
    // Without `recursive` this throws if the folder exists, so the old evidence folder must have
    // been moved by now.
    mkdirSync(evidenceRoot);
    // Written between quarantine and cleanup, so a picture shows whether the fresh database
    // outlives the cleanup.
    open().setSetting('theme', 'dark');
    await cleanupQuarantinedWorkspaceResetEntries(quarantined);
  },
} as const;

export type Maintenance = keyof typeof MAINTENANCE;

/** Also in JSON, where each backslash of a Windows path is written twice or more. */
const withSlashes = (text: string): string => text.replace(/\\+/g, '/');

/**
 * Every file and row of a closed workspace, without the values that depend on its path or on the time, and the names of
 * what was saved beside it.
 */
export function pictureOf(dataDir: string): string[] {
  // Paths are relative to `dataDir`. The pattern drops the database with its side files such as
  // `qel.sqlite-wal`, and whatever lies in `.qel-coordination`. Of the purge journal it drops just
  // the folder's own name, because of the `$`: a journal left inside still shows.
  const files = readdirSync(dataDir, { recursive: true, encoding: 'utf8' })
    .filter((path) => !/^(qel\.sqlite|\.qel-coordination|\.case-purge-journal$)/.test(path))
    .map((path) => {
      // Folders are listed by name alone, so one that was left empty counts as a difference.
      const isFile = lstatSync(join(dataDir, path)).isFile();
      return isFile ? `${path}: ${readFileSync(join(dataDir, path), 'utf8')}` : path;
    });
  // The dot keeps the folder itself out: for `data`, the name `data.zip` matches and `data` does
  // not.
  const saved = readdirSync(dirname(dataDir))
    .filter((name) => name.includes(`${basename(dataDir)}.`))
    .map((name) => join(dirname(dataDir), name));
  // Opened with the driver itself, since `openQelDb` may complete rows and so change what is to be
  // shown.
  const db = new Database(join(dataDir, 'qel.sqlite'));
  const tables = db.prepare("SELECT name FROM sqlite_master WHERE type = 'table'").pluck().all();
  // Leaves out SQLite's own counters for AUTOINCREMENT, which do not go back when rows are
  // deleted.
  const rows = tables
    .filter((table) => table !== 'sqlite_sequence')
    .flatMap((table) =>
      db
        .prepare(`SELECT * FROM ${table}`)
        .all()
        .map((row) => `${table}: ${JSON.stringify(row)}`),
    );
  db.close();
  // A reset that was killed may lack the row of its end, or have left the row of its beginning.
  return [...files, ...saved, ...rows.filter((row) => !row.includes('"Database reset '))]
    .map((line) =>
      withSlashes(line)
        .replaceAll(withSlashes(dataDir), '<data>')
        .replace(/\d{4}-\d\d-\d\dT[\d:.]+Z/g, '<time>'),
    )
    .sort();
}
