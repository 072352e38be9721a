/*
 * Builds an evidence workspace in a folder on disk for tests, with its own case database and the
 * evidence handlers gathered in a plain record. Tests prepare rows and files through helpers that
 * share one evidence root, then call a handler directly by its verb. The helpers fetch the
 * database through `ensureDb` at each use instead of holding on to it, so a reopening between two
 * calls leaves no stale reference in them.
 */
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join, relative } from 'node:path';
import type { NewEvidence } from '../../db/evidence/evidence-records.ts';
import type { AttachHandlers, Call } from '../access/call.ts';
import { createSettingsResolver } from '../workspace/settings-resolver.ts';
import { openTestCaseDatabase } from '../workspace/test-case-database.ts';
import { registerEvidenceHandlers } from './evidence-handlers.ts';

/** For tests: the evidence channels on a real workspace with the cases 1 and 2. Paths count from the evidence root. */
export function openEvidenceWorkspace(
  dataDir = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'evidence-'))),
) {
  const root = join(dataDir, 'evidence');
  const caseDb = openTestCaseDatabase(dataDir);
  const { ensureDb } = caseDb;
  const settings = createSettingsResolver({
    ensureDb,
    getDefaultEvidenceRoot: () => root,
    getDataDir: () => dataDir,
  });
  const handlers: Record<string, (payload: object, call: Call) => unknown> = {};
  // Ignores the channel table and keeps the bare functions, so a handler gets the test's payload
  // with nothing in between.
  const attach = ((_table: object, given: object) => Object.assign(handlers, given)) as AttachHandlers;
  registerEvidenceHandlers({ attach, caseDb, dataDir, settings });
  const sql = (text: string) => ensureDb().db.exec(text);
  // A test may pass a folder that an earlier workspace has used; OR IGNORE then leaves its
  // existing cases as they are.
  sql("INSERT OR IGNORE INTO cases (id, case_no, status) VALUES (1, 'C1', 'Active'), (2, 'C2', 'Active')");

  function write(name: string, content = name): string {
    const path = join(root, name);
    fs.mkdirSync(dirname(path), { recursive: true });
    fs.writeFileSync(path, content);
    return path;
  }

  // A folder that doesn't exist counts as empty. Sorting and forward slashes make the lists
  // comparable on every platform.
  const filesIn = (folder: string): string[] =>
    (fs.existsSync(folder) ? fs.readdirSync(folder, { recursive: true, withFileTypes: true }) : [])
      .filter((entry) => entry.isFile())
      .map((entry) => relative(folder, join(entry.parentPath, entry.name)).replaceAll('\\', '/'))
      .sort();

  return {
    dataDir,
    root,
    db: ensureDb,
    sql,
    write,
    close: caseDb.closeDb,
    /** Asks about item 1 of case 1, unless the payload names another. */
    ask: (verb: string, payload: object = {}) =>
      Object(
        handlers[`evidence:${verb}`]?.({ caseId: 1, evidenceId: 1, ...payload }, { actor: 'Ana' } as Call),
      ),
    // `item` is spread last, so its fields can replace the name or path given here, though the
    // file is still written below C1.
    addFile: (name: string, item: NewEvidence = {}): number =>
      ensureDb().addEvidence(1, { originalName: name, path: write(`C1/${name}`), ...item }),
    archive: () => sql("UPDATE cases SET archived = 1, status = 'Archived' WHERE id = 1"),
    /** Closes and opens the database, which reconciles the journals. */
    reopen() {
      caseDb.closeAndResetDbRef({ strict: true });
      ensureDb();
    },
    files: () => filesIn(root),
    journals: () =>
      ['.evidence-remove-journal', '.evidence-rename-journal']
        .flatMap((folder) => filesIn(join(dataDir, folder)))
        .filter((name) => /\.json$/i.test(name)),
    // Takes the log row with the highest id. A row without metadata yields null for `meta`.
    lastAudit() {
      const last = ensureDb().db.prepare(`
        SELECT level || ' ' || category || ' ' || actor || ': ' || message, meta_json FROM logs ORDER BY id DESC`);
      const [text, meta] = last.raw().get() as [string, string | null];
      return { text, meta: JSON.parse(meta ?? 'null') };
    },
  };
}

export type EvidenceWorkspace = ReturnType<typeof openEvidenceWorkspace>;
