/**
 * The program of `interrupted-encryption.ts`: `TASK DATA_FOLDER NUMBER [full]`. The number is that of the rows to make,
 * or of the fatal step. Prints "TOLD" and its result as JSON to the standard error output.
 */
import { closeSync, existsSync, openSync, readdirSync, readFileSync, readSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { getEnvironmentData } from 'node:worker_threads';
import {
  disableCaseDbEncryption,
  enableCaseDbEncryption,
} from '../../app/src/ipc/backup/encryption-change.ts';
import { createCaseDatabase } from '../../app/src/ipc/workspace/case-database.ts';
import {
  getCaseDbEncryptionStatus,
  recoverInterruptedEncryptionChange,
  unlockCaseDatabase,
  useSecretStore,
} from '../../app/src/ipc/workspace/encryption/case-db-security.ts';

const [task = '', dataDir = '', number = '', isFull] = process.argv.slice(2);
const { KILL_IN_REKEY: killInRekey } = process.env;
const dbPath = join(dataDir, 'qel.sqlite');
const passphrase = 'correct horse';
const recoveryHold = { assertDatabaseAccess: () => {} };
const caseDb = createCaseDatabase({ dataDir, recoveryHold, closeSystemLogDb: () => {} });
useSecretStore({
  availability: { available: true, reason: null, backend: 'test' },
  protect: async (secret) => Buffer.from(secret),
  unprotect: async (secret) => Buffer.from(secret).toString(),
});

/** See the preloaded module: the steps taken, the fatal one, and whether it only fills the disk. */
const steps = getEnvironmentData('steps') as unknown as Int32Array;

function beginSteps(): void {
  steps[2] = isFull ? 1 : 0;
  steps[1] = Number(number);
  steps[0] = 0;
}

function endSteps(): number {
  steps[1] = 0;
  return steps[0] ?? 0;
}

const tell = (result: object) => process.stderr.write(`TOLD ${JSON.stringify(result)}`);

async function unlock(given: string, isRight: boolean): Promise<void> {
  if (!getCaseDbEncryptionStatus(dataDir).enabled) return;
  const unlocked = await unlockCaseDatabase({ dataDir, dbPath, passphrase: given });
  if (unlocked.ok !== isRight) throw new Error(`${given}: ${JSON.stringify(unlocked)}`);
}

function make(): void {
  const { db } = caseDb.ensureDb();
  db.exec('CREATE TABLE bulk (id INTEGER PRIMARY KEY, text TEXT)');
  const insert = db.prepare('INSERT INTO bulk (text) VALUES (?)');
  db.transaction(() => {
    for (let row = 0; row < Number(number); row++) insert.run(String(row).padStart(1000, 'x'));
  })();
}

/** Starts as a user does, who mistypes the passphrase at first. */
async function start(): Promise<void> {
  beginSteps();
  await recoverInterruptedEncryptionChange({ dataDir, dbPath });
  await unlock('wrong horse', false);
  await unlock(passphrase, true);
  const taken = endSteps();

  const { db } = caseDb.ensureDb();
  const rows = db.prepare('SELECT count(*), sum(length(text)) FROM bulk').raw().get();
  const damage = db.pragma('integrity_check', { simple: true });
  const { enabled, recoveryPending, deviceRemember } = getCaseDbEncryptionStatus(dataDir);
  caseDb.closeLiveCaseDb({ strict: true });
  const names = readdirSync(dataDir, { recursive: true, encoding: 'utf8' });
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

async function change(): Promise<void> {
  await unlock(passphrase, true);
  let failedAt = 0;
  const context = {
    dataDir,
    caseDb,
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
  beginSteps();
  if (killInRekey) dieInRekey(killInRekey);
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
function dieInRekey(moment: string): void {
  const [kind, part] = moment.split(' ');
  const { size } = statSync(dbPath);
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
  function look(): void {
    const hasCome =
      existsSync(journal) &&
      (kind === 'journal' ? statSync(journal).size > position : !readPage().equals(before));
    if (hasCome) process.kill(process.pid, 'SIGKILL');
    setImmediate(look);
  }
  look();
}

if (task === 'make') make();
else if (task === 'start') await start();
else await change();
caseDb.closeLiveCaseDb({ strict: true });
process.exit(0);
