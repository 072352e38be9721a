/*
 * Sets up a temporary folder, a real database and hand-made context and call objects, so that
 * export code can run in a test without a window or a login. The dialog, the sign-in check and the
 * evidence root read the shared `state` when they are called, so a change to it takes effect at
 * the next call. The other two helpers add rows to the database of an open workspace, so
 * `openExportWorkspace` comes first.
 */
import { EventEmitter } from 'node:events';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { PRIMARY_INTAKE_MESSAGE } from '../../db/custody/baseline-records.ts';
import { openQelDb } from '../../db/qel-db.ts';
import { isoNow } from '../../shared/values/time.ts';
import type { SaveDialog } from '../../shell/shell.ts';
import type { Call } from '../access/call.ts';
import type { ExportContext } from './export-guard.ts';

/** For tests: what an export needs, on a real database with case 1 ("C-1"). Ana is signed in. */
export function openExportWorkspace(root = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'export-')))) {
  const [dataDir, outputFolder] = [join(root, 'data'), join(root, 'out')];
  fs.mkdirSync(outputFolder, { recursive: true });
  const db = openQelDb({ dbPath: join(dataDir, 'qel.sqlite') });
  // A test can pass the same `root` again to reopen its data: OR IGNORE then leaves the existing
  // case 1 alone.
  db.db.exec("INSERT OR IGNORE INTO cases (id, case_no, status) VALUES (1, 'C-1', 'Active')");
  /** Tests change these. `chosenPath` answers the save dialog; '' cancels it. */
  const state = {
    chosenPath: join(outputFolder, 'saved'),
    evidenceRoot: join(dataDir, 'evidence'),
    isSignedIn: true,
  };
  const dialogs: SaveDialog[] = [];
  const notices = new EventEmitter();

  // Records the request before answering, so `dialogs` also lists the dialogs that were cancelled.
  async function showSaveDialog(dialog: SaveDialog) {
    dialogs.push(dialog);
    return { canceled: !state.chosenPath, filePath: state.chosenPath };
  }
  function on(notice: string, listener: () => void) {
    notices.on(notice, listener);
    return () => notices.off(notice, listener);
  }
  // Reads `call` although it is declared further down, which works because nothing runs this
  // before that constant is set.
  function assertCurrent(): Call {
    if (!state.isSignedIn) throw new Error('Not authenticated');
    return call;
  }
  const call = {
    actor: 'Ana',
    session: { userId: 7, role: 'investigator' },
    request: { window: { isClosed: false, on }, frame: 'main' },
    assertCurrent,
    // Being async, this turns a signed-out state into a rejected promise, not a synchronous throw.
    revalidate: async () => assertCurrent(),
  } as unknown as Call;
  const context = {
    shell: { dialogs: { showSaveDialog }, windows: [] },
    dataDir,
    settings: { getConfiguredEvidenceRoot: () => state.evidenceRoot },
    caseDb: { ensureDb: () => db, getDbRef: () => db },
  } as unknown as ExportContext;

  return {
    context,
    call,
    db,
    state,
    dialogs,
    outputFolder,
    // Reaches the listeners added through `request.window.on`; `isClosed` itself stays false.
    closeWindow: () => void notices.emit('closed'),
    /** The text of every file in the output folder, hidden ones included. */
    outputs: () =>
      Object.fromEntries(
        fs.readdirSync(outputFolder).map((name) => [name, fs.readFileSync(join(outputFolder, name), 'utf8')]),
      ),
    /** The audit rows of exports and downloads, oldest first. */
    auditRows: () =>
      db.db
        .prepare<[], { id: number; actor: string; message: string; meta_json: string }>(
          "SELECT id, actor, message, meta_json FROM logs WHERE category IN ('Export', 'Access') ORDER BY id",
        )
        .all()
        .map(({ meta_json, ...row }) => ({ ...row, meta: JSON.parse(meta_json) })),
  };
}

/** Gives case 1 its map workspace, without which no case bundle can be read. */
export function addMapWorkspace({ db }: Pick<ExportWorkspace, 'db'>): void {
  // A second call changes nothing, so the fixed id 'map' is not inserted twice.
  if (db.listMapWorkspaces(1).length) return;
  db.db
    .prepare("INSERT INTO case_map_workspaces VALUES ('map', 1, 'Map', 1, 'Ana', :now, :now)")
    .run({ now: isoNow() });
}

/** Writes the audit row of a file's verified intake. */
export function auditIntake({ db }: Pick<ExportWorkspace, 'db'>, evidenceId: number, sha256: string): void {
  // One time and one size go into both levels of the metadata, so the two agree. The size is 1
  // whatever the file holds.
  const [now, sizeBytes] = [isoNow(), 1];
  const verifiedIntake = {
    ...{ version: 1, sha256, sizeBytes, startedAt: now, completedAt: now },
    ...{ operationId: 'intake', sourceKind: 'selected_source_file' },
  };
  const meta = { evidenceId, filePath: '/old/name', sha256, sizeBytes, verifiedIntake };
  db.addLog({ level: 'Audit', category: 'Intake', caseId: 1, message: PRIMARY_INTAKE_MESSAGE, meta });
}

export type ExportWorkspace = ReturnType<typeof openExportWorkspace>;
