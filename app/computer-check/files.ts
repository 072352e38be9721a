/*
 * Tries what the application needs from native modules, secrets, media programs, the file system
 * and the workspace. Where a refusal is itself worth knowing, `attempt` turns it into a word of
 * the finding; elsewhere an exception fails the step. The trial files lie in the given folder,
 * except for one in Documents and what the probe does in the workspace. Two orders matter: the
 * first step makes the database that a later one renames, and "Its place" finds the path that the
 * last two steps use.
 */
import {
  closeSync,
  existsSync,
  fstatSync,
  fsyncSync,
  linkSync,
  lstatSync,
  mkdirSync,
  openSync,
  readFileSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { openSqliteDatabase } from '../src/db/sqlite-driver.ts';
import { createAuthCryptoService } from '../src/ipc/access/auth-crypto-service.ts';
import { runMediaProgram } from '../src/media/run-media-program.ts';
import { codeOf } from '../src/shared/errors.ts';
import { openSecretStore } from '../src/shell/secret-store.ts';
import {
  markFailure,
  protectOriginal,
  removeFileSync,
  renamePathSync,
  supportsHardLinks,
  toSafeFailure,
} from '../src/utils/files/index.ts';
import { getSharedDataDir, probeDataDir } from '../src/utils/workspace/shared-data-path.ts';
import { askPowerShell, ONLY_WINDOWS, onWindows } from './computer.ts';
import type { Report } from './report.ts';

/** "works", or the code with which the system refuses. */
function attempt(work: () => unknown): string {
  // For synchronous work only: a promise would count as "works" before it has settled.
  try {
    work();
    return 'works';
  } catch (error) {
    return codeOf(error) || String(error);
  }
}

export async function checkFiles({ heading, step }: Report, folder: string): Promise<void> {
  const database = join(folder, 'cases.sqlite');

  heading('Native modules, secrets and programs');
  await step('An encrypted database', () => {
    const db = openSqliteDatabase(database, { key: 'right' });
    db.exec('CREATE TABLE item (name TEXT); INSERT INTO item VALUES (1)');
    db.close();
    const withWrongKey = attempt(() => openSqliteDatabase(database, { key: 'wrong' }).close());
    // Opened once more with the right key, outside `attempt`: if the wrong key had left the
    // database unreadable, the step would fail here.
    openSqliteDatabase(database, { key: 'right' }).close();
    return `opens with its key; with a wrong one: ${withWrongKey}`;
  });
  await step('A hashed password', async () => {
    await import('bcrypt'); // Tells why it can't load, which the worker doesn't.
    const service = createAuthCryptoService();
    try {
      const hash = await service.hash('password', 12);
      return `${await service.compare('password', hash)}, for a wrong one ${await service.compare('other', hash)}`;
    } finally {
      await service.close();
    }
  });
  await step('A protected secret', async () => {
    if (!onWindows) return ONLY_WINDOWS;
    const store = openSecretStore();
    // The "ä" is not ASCII, so a wrong encoding on the way there or back would show.
    const isSame = (await store.unprotect(await store.protect('päss'))) === 'päss';
    if (!isSame) throw new Error('The secret came back changed.');
    return 'comes back as it was';
  });

  await step('FFmpeg', async () => {
    // Both programs start at once, and their limit of 20 seconds lies well within that of the
    // step.
    const versions = (['FFmpeg', 'ffprobe'] as const).map((name) =>
      runMediaProgram(name, ['-version'], { timeoutMs: 20_000 }),
    );
    return (await Promise.all(versions)).map((text) => text.split(' Copyright')[0]).join(', ');
  });

  heading('Files');
  await step('Renaming and removing an open file', () => {
    const file = join(folder, 'open');
    writeFileSync(file, 'x');
    const handle = openSync(file, 'r');
    const renamed = attempt(() => renamePathSync(file, `${file}-2`));
    // If the renaming was refused, the file still has its first name. The handle stays open until
    // both attempts are over.
    const removed = attempt(() => removeFileSync(existsSync(file) ? file : `${file}-2`));
    closeSync(handle);
    return `${renamed}, ${removed}`;
  });
  await step('A read-only original', () => {
    const file = join(folder, 'original');
    writeFileSync(file, 'x');
    protectOriginal(file);
    // A second link keeps the content while the first name is removed, and then takes over that
    // name. None of these calls is wrapped in `attempt`, so a refusal fails the step.
    linkSync(file, `${file}-2`);
    removeFileSync(file);
    renamePathSync(`${file}-2`, file);
    const written = attempt(() => writeFileSync(file, 'y'));
    removeFileSync(file);
    // Comes after the removal, so that a failure leaves no file behind. On other systems, a
    // successful write is merely told.
    if (onWindows && written === 'works') throw new Error('Other programs can overwrite it.');
    return `can be linked, renamed and removed; writing to it: ${written}`;
  });
  await step('Renaming an open database', () => {
    const db = openSqliteDatabase(database, { key: 'right' });
    const renamed = attempt(() => renamePathSync(database, `${database}-2`));
    db.close();
    return renamed;
  });
  await step('Flushing a folder', () =>
    attempt(() => {
      // Opening and flushing both run inside `attempt`, so the code of whichever is refused
      // becomes the finding.
      const handle = openSync(folder, 'r');
      try {
        fsyncSync(handle);
      } finally {
        closeSync(handle);
      }
    }),
  );
  await step('File ids', () => {
    const file = join(folder, 'id');
    writeFileSync(file, 'x');
    const handle = openSync(file, 'r');
    // As plain numbers, ids above 2 ** 53 would be rounded, and two different ones could seem the
    // same.
    const [byPath, byHandle] = [lstatSync(file, { bigint: true }), fstatSync(handle, { bigint: true })];
    closeSync(handle);
    const isSame = byPath.ino === byHandle.ino && byPath.dev === byHandle.dev;
    const links = supportsHardLinks(folder) ? 'with' : 'without';
    return `${isSame ? 'the same' : 'DIFFERENT'} by path and by handle (${byPath.dev}, ${byPath.ino}), ${links} hard links`;
  });
  await step('A path of 300 characters', () => {
    // Two folders share the length, because a single name may not be that long. A base folder of
    // 50 characters gets 92 times "e", and with "file" the path has 299. For a long base folder,
    // `Math.max` prevents a negative count, for which `repeat` throws.
    const deep = join(folder, 'd'.repeat(150), 'e'.repeat(Math.max(1, 300 - folder.length - 158)));
    mkdirSync(deep, { recursive: true });
    const file = join(deep, 'file');
    writeFileSync(file, 'x');
    return `${file.length} characters, reads ${readFileSync(file, 'utf8')}`;
  });
  await step('A file in Documents', async () => {
    if (!onWindows) return ONLY_WINDOWS;
    const documents = await askPowerShell("[Environment]::GetFolderPath('MyDocuments')");
    const file = join(documents, 'Kestrune check.txt');
    try {
      // `wx` fails if the file exists. Without it, the step would overwrite and then remove a file
      // of the user that has this name.
      writeFileSync(file, 'x', { flag: 'wx' });
    } catch (error) {
      throw toSafeFailure(markFailure(error, { side: 'destination' }));
    }
    removeFileSync(file);
    return 'can be created and removed';
  });

  heading('The workspace');
  let dataDir = '';
  await step('Its place', () => {
    dataDir = getSharedDataDir();
    return dataDir;
  });
  // The probe would make a folder that only an installation may make.
  const missing = { skipped: 'there is no workspace yet' };
  // False as long as "Its place" has found no path. It looks at the parent, because the data
  // folder itself may still be missing.
  const isThere = () => dataDir !== '' && existsSync(dirname(dataDir));
  await step('Its rights', () => {
    if (!onWindows) return ONLY_WINDOWS;
    if (!isThere()) return missing;
    // The path travels in an environment variable, so that quotes or dollar signs in it can't
    // become part of the script.
    return askPowerShell('(Get-Acl -LiteralPath $env:KESTRUNE_PATH).Sddl', {
      KESTRUNE_PATH: dirname(dataDir),
    });
  });
  await step('Writing there', async () => {
    if (!isThere()) return missing;
    await probeDataDir(dataDir);
    return 'works';
  });
}
