/**
 * The program of `interrupted-encryption.ts`: does the jobs of a JSON file one after another, each as a process of its
 * own would. Prints "TOLD" and the result of each as JSON to the standard error output.
 */
import { closeSync, existsSync, openSync, readdirSync, readFileSync, readSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { getEnvironmentData, setEnvironmentData } from 'node:worker_threads';
import {
  disableCaseDbEncryption,
  enableCaseDbEncryption,
} from '../../app/src/ipc/backup/encryption-change.ts';
import type { CaseDatabase } from '../../app/src/ipc/workspace/case-database.ts';
import {
  getCaseDbEncryptionStatus,
  lockCaseDatabaseSession,
  recoverInterruptedEncryptionChange,
  unlockCaseDatabase,
  useSecretStore,
} from '../../app/src/ipc/workspace/encryption/case-db-security.ts';
import { openTestCaseDatabase } from '../../app/src/ipc/workspace/test-case-database.ts';
import { die } from '../kill-at-change.ts';

/**
 * One job of the list. A list is read from JSON, so each field has to survive JSON, and an absent
 * one takes the default of the function that reads it. The two "failing" tasks make the same
 * change as their namesakes, but the first opening of the changed database throws.
 */
export interface EncryptionJob {
  readonly task: 'make' | 'start' | 'enable' | 'disable' | 'enable failing' | 'disable failing';
  readonly dataDir: string;
  /** How many rows to make. */
  readonly rows?: number;
  /** From which step on the disk is full. */
  readonly fullAt?: number;
  /** Where to copy the workspace before each step. */
  readonly copiesTo?: string;
  /**
   * A kind and a fraction of the database's size, such as "page 0.3". Only `change` reads it, so
   * "make" and "start" ignore it.
   */
  readonly killInRekey?: string;
}

type Work = EncryptionJob & { readonly caseDb: CaseDatabase };

const passphrase = 'correct horse';
// Hands each secret back as it came, so that remembering a passphrase needs no key store of the
// platform.
useSecretStore({
  availability: { available: true, reason: null, backend: 'test' },
  protect: async (secret) => Buffer.from(secret),
  unprotect: async (secret) => Buffer.from(secret).toString(),
});

/** See the preloaded module: the steps taken, and from which one on the disk is full. */
const steps = getEnvironmentData('steps') as unknown as Int32Array;

/**
 * Sets the limit and the copying before the count goes back to 0, so that the first change of the
 * job itself is step 1. A `fullAt` of 0 means a disk that doesn't fill up; any other value also
 * makes the preloaded module count only writes that need space. The parent folder is copied,
 * because the user's own folder lies in it beside the data folder.
 */
function beginSteps({ dataDir, fullAt = 0, copiesTo }: EncryptionJob): void {
  if (copiesTo) setEnvironmentData('copies', { from: dirname(dataDir), to: copiesTo });
  steps[1] = fullAt;
  steps[0] = 0;
}

/**
 * Has to come before the checks that follow a job: they open the database again, which must
 * neither fail for lack of space nor add copies.
 */
function endSteps(): number {
  setEnvironmentData('copies', undefined);
  steps[1] = 0;
  return steps[0] ?? 0;
}

const tell = (result: object) => process.stderr.write(`\nTOLD ${JSON.stringify(result)}\n`);

/**
 * Does nothing for a plain workspace, so callers needn't know its form. An answer other than the
 * expected one throws, which ends the child with an error instead of a result.
 */
async function unlock({ dataDir, caseDb }: Work, given: string, isRight: boolean): Promise<void> {
  if (!getCaseDbEncryptionStatus(dataDir).enabled) return;
  const unlocked = await unlockCaseDatabase({ dataDir, dbPath: caseDb.dbPath, passphrase: given });
  if (unlocked.ok !== isRight) throw new Error(`${given}: ${JSON.stringify(unlocked)}`);
}

/**
 * Each row has 1,000 characters: row 7 is 999 times "x" and then "7". So 50 rows must later give a
 * count of 50 and a total length of 50,000.
 */
function make({ caseDb, rows = 0 }: Work): void {
  const { db } = caseDb.ensureDb();
  db.exec('CREATE TABLE bulk (id INTEGER PRIMARY KEY, text TEXT)');
  const insert = db.prepare('INSERT INTO bulk (text) VALUES (?)');
  db.transaction(() => {
    for (let row = 0; row < rows; row++) insert.run(String(row).padStart(1000, 'x'));
  })();
}

/** Starts as a user does, who mistypes the passphrase at first. */
async function start(work: Work): Promise<void> {
  const { dataDir, caseDb } = work;
  beginSteps(work);
  await recoverInterruptedEncryptionChange({ dataDir, dbPath: caseDb.dbPath });
  await unlock(work, 'wrong horse', false);
  await unlock(work, passphrase, true);
  const taken = endSteps();

  const { db } = caseDb.ensureDb();
  const rows = db.prepare('SELECT count(*), sum(length(text)) FROM bulk').raw().get();
  const damage = db.pragma('integrity_check', { simple: true });
  const { enabled, recoveryPending, deviceRemember } = getCaseDbEncryptionStatus(dataDir);
  // Closed before the folder is listed, so that a journal that is still there was left behind and
  // isn't one in use.
  caseDb.closeLiveCaseDb({ strict: true });
  const names = readdirSync(dataDir, { recursive: true, encoding: 'utf8' });
  // Looks for the header of a plain SQLite file anywhere in a file, not just at its start, so a
  // plain copy inside another file is found, too.
  const isReadable = (path: string) =>
    statSync(path).isFile() && readFileSync(path).includes('SQLite format 3');
  tell({
    steps: taken,
    enabled,
    remembered: deviceRemember.remembered,
    rows,
    damage,
    recoveryPending,
    readable: names.filter((name) => isReadable(join(dataDir, name))),
    left: names.filter((name) => /db_security.|restore|-journal/.test(name)),
  });
}

async function change(work: Work): Promise<void> {
  const { task, dataDir, caseDb, killInRekey } = work;
  await unlock(work, passphrase, true);
  let failedAt = 0;
  const context = {
    dataDir,
    caseDb,
    // Throws at the first call only; later calls open the database, so that a change that is being
    // undone can do so. `failedAt` keeps the step reached by then.
    async runBootstrapOnce() {
      if (task.endsWith('failing') && !failedAt) {
        failedAt = steps[0] ?? 0;
        throw new Error('It does not open.');
      }
      return caseDb.ensureDb() as never;
    },
  };
  const request = { requestedBy: 'ann', passphrase, rememberOnDevice: true };
  const changeEncryption = task.startsWith('enable') ? enableCaseDbEncryption : disableCaseDbEncryption;
  beginSteps(work);
  // Must begin before the change, because it measures the database and reads the page as they are
  // now.
  if (killInRekey) dieInRekey(caseDb.dbPath, killInRekey);
  // A failure becomes an answer, so that the steps are still told, and whether the database opens.
  const answer = await changeEncryption(context, request).catch((error) => ({
    ok: false,
    error: error.message,
  }));
  const taken = endSteps();
  const isOpen = Boolean(caseDb.ensureDb().db.prepare('SELECT count(*) FROM bulk').get());
  tell({ ...answer, isOpen, steps: taken, failedAt });
}

/**
 * Dies once SQLite's journal has reached a part of the database's size ("journal 0.5"), or once the page at that part of
 * the database is rewritten ("page 0.5"). SQLite works in another thread meanwhile.
 */
function dieInRekey(dbPath: string, moment: string): void {
  const [kind, part] = moment.split(' ');
  const { size } = statSync(dbPath);
  // Rounds down to the start of a page of 4,096 bytes: 0.3 of 1,000,000 bytes is 300,000, which
  // lies in page 73, so the position is 299,008.
  const position = Math.floor((size * Number(part)) / 4096) * 4096;
  const readPage = () => {
    const page = Buffer.alloc(64);
    const file = openSync(dbPath, 'r');
    readSync(file, page, 0, page.length, position);
    closeSync(file);
    return page;
  };
  const before = readPage();
  const journal = `${dbPath}-journal`;
  // Looks once per turn of the event loop, so that the change goes on between two looks. Without a
  // journal nothing counts as come, even if the page differs.
  function look(): void {
    const hasCome =
      existsSync(journal) &&
      (kind === 'journal' ? statSync(journal).size > position : !readPage().equals(before));
    if (hasCome) die();
    setImmediate(look);
  }
  look();
}

const jobs: readonly EncryptionJob[] = JSON.parse(readFileSync(process.argv[2] ?? '', 'utf8'));
for (const job of jobs) {
  const { task, dataDir } = job;
  // Beside the data folder, so that a copy of the parent folder takes along what is remembered on
  // the device.
  process.env.XDG_CONFIG_HOME = join(dirname(dataDir), 'local');
  // The jobs share a process, so what the one before has unlocked must be locked again.
  lockCaseDatabaseSession();
  const caseDb = openTestCaseDatabase(dataDir);
  const work = { ...job, caseDb };
  if (task === 'make') make(work);
  else if (task === 'start') await start(work);
  else await change(work);
  caseDb.closeLiveCaseDb({ strict: true });
}
// Ends the process even if `dieInRekey` is still looking for a moment that didn't come.
process.exit(0);
