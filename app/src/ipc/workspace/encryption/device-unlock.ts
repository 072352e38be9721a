/**
 * The passphrase that this device remembers for its user: the system's secret store protects it, and two files in the
 * user's own folder hold it. Earlier versions kept them in two other folders, which are only cleaned.
 */
import { createDecipheriv } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { APP_DATA_FOLDER_NAME } from '../../../shared/app-meta.ts';
import type { CaseDbDeviceUnlockStatus } from '../../../shared/backup/encryption.ts';
import type { Outcome, Refusal } from '../../../shared/channels/outcome.ts';
import { codeOf, messageOf } from '../../../shared/errors.ts';
import { readRecord, readText } from '../../../shared/values/read.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { openSecretStore, type SecretStore } from '../../../shell/secret-store.ts';
import { appLocalPaths } from '../../../utils/app-local-paths.ts';
import {
  readJson,
  removeFileSync,
  writeFileAtomically,
  writeJsonAtomically,
} from '../../../utils/files/index.ts';

export const CASE_DB_DEVICE_UNLOCK_FILE = 'qel-db-device-unlock.json';
export const CASE_DB_DEVICE_UNLOCK_SECRET_FILE = 'qel-db-device-unlock.bin';

const NO_SECRET_STORE = 'OS-protected secret storage is unavailable on this device.';
const NOTHING_SAVED = 'No saved database unlock was found for this device.';
const UNREADABLE = 'Saved database unlock could not be read.';

let secretStore = openSecretStore();

/** For tests: this process uses another secret store than the system's. */
export function useSecretStore(store: SecretStore): void {
  secretStore = store;
}

interface UnlockFiles {
  readonly metadata: string;
  readonly secret: string;
}

const filesIn = (folder: string): UnlockFiles => ({
  metadata: join(folder, CASE_DB_DEVICE_UNLOCK_FILE),
  secret: join(folder, CASE_DB_DEVICE_UNLOCK_SECRET_FILE),
});

/** Returns null where Windows doesn't tell the user's local folder. */
function currentFolder(): string | null {
  try {
    return appLocalPaths().secureState;
  } catch {
    return null;
  }
}

/** The folders in which earlier versions kept the files: the shared data folder, and the one that roams. */
export function formerDeviceUnlockFolders(dataDir: string): readonly string[] {
  const { APPDATA: roaming } = process.env;
  return [dataDir, ...(roaming ? [join(roaming, APP_DATA_FOLDER_NAME, 'secure-state')] : [])];
}

export function getCaseDbDeviceUnlockStatus(): CaseDbDeviceUnlockStatus {
  const storageDir = currentFolder();
  const store = secretStore.availability;
  const configured = storageDir !== null && isStored(filesIn(storageDir));
  const available = store.available && storageDir !== null;
  return {
    available,
    remembered: available && configured,
    configured,
    location: configured ? 'current' : null,
    storageDir,
    reason: store.reason ?? (storageDir === null ? 'local_app_data_unavailable' : null),
    backend: store.backend,
  };
}

const isStored = ({ metadata, secret }: UnlockFiles): boolean => existsSync(metadata) && existsSync(secret);

/** Saves the passphrase and reads it back. The caller has tried it on the database, or is about to encrypt with it. */
export async function saveRememberedCaseDbUnlock({
  dataDir,
  passphrase,
}: {
  readonly dataDir: string;
  readonly passphrase: string;
}): Promise<void> {
  if (!secretStore.availability.available) throw new Error(NO_SECRET_STORE);
  const folder = currentFolder();
  if (folder === null) throw new Error('The device-unlock storage directory is unavailable.');
  const secret = await secretStore.protect(JSON.stringify({ version: 2, scope: 'case-db', passphrase }));
  const files = filesIn(folder);
  const now = isoNow();
  writeJsonAtomically(files.metadata, {
    version: 1,
    scope: 'case-db',
    algorithm: 'aes-256-gcm',
    tokenId: 'direct-safe-storage',
    iv: '',
    authTag: '',
    ciphertext: '',
    createdAt: now,
    updatedAt: now,
  });
  writeFileAtomically(files.secret, secret);
  removeFrom(formerDeviceUnlockFolders(dataDir));

  const saved = await loadRememberedCaseDbPassphrase();
  if (saved.ok && saved.passphrase === passphrase) return;
  removeFrom([folder]);
  throw new Error(saved.ok ? 'Saved database unlock could not be verified on this device.' : saved.error);
}

export async function loadRememberedCaseDbPassphrase(): Promise<
  { readonly ok: true; readonly passphrase: string; readonly source: 'current' } | Refusal
> {
  if (!secretStore.availability.available) return { ok: false, error: NO_SECRET_STORE };
  const folder = currentFolder();
  if (folder === null || !isStored(filesIn(folder))) return { ok: false, error: NOTHING_SAVED };
  try {
    return { ok: true, passphrase: await readPassphrase(filesIn(folder)), source: 'current' };
  } catch (error) {
    return { ok: false, error: messageOf(error) || UNREADABLE };
  }
}

async function readPassphrase(files: UnlockFiles): Promise<string> {
  const secret = parseSecret(await secretStore.unprotect(readFileSync(files.secret)));
  return typeof secret.passphrase === 'string' ? secret.passphrase : decryptOlderForm(files, secret);
}

function parseSecret(text: string): Readonly<Record<string, unknown>> {
  try {
    return readRecord(JSON.parse(text));
  } catch {
    throw new Error(UNREADABLE); // The parser's own message quotes the text.
  }
}

/** In the older form the secret is a key, and the metadata file holds the encrypted passphrase. */
function decryptOlderForm({ metadata }: UnlockFiles, secret: Readonly<Record<string, unknown>>): string {
  const stored = readJson(metadata);
  if (!stored) throw new Error('Saved device unlock metadata is missing.');
  const { tokenId, iv, authTag, ciphertext } = readRecord(stored);
  if (!readText(secret.tokenId) || readText(secret.tokenId) !== readText(tokenId)) {
    throw new Error('Saved device unlock data is out of sync.');
  }
  const bytesOf = (value: unknown) => Buffer.from(readText(value), 'base64');
  const token = bytesOf(secret.token);
  if (token.length !== 32) throw new Error('Saved device unlock token is invalid.');
  const decipher = createDecipheriv('aes-256-gcm', token, bytesOf(iv), { authTagLength: 16 });
  decipher.setAuthTag(bytesOf(authTag));
  return Buffer.concat([decipher.update(bytesOf(ciphertext)), decipher.final()]).toString();
}

/** Forgets the passphrase on this device. */
export function clearRememberedCaseDbUnlock(
  dataDir: string,
): Outcome | (Refusal & { readonly failures: readonly string[] }) {
  const folder = currentFolder();
  const failures = removeFrom([...(folder === null ? [] : [folder]), ...formerDeviceUnlockFolders(dataDir)]);
  if (!failures.length) return { ok: true };
  return { ok: false, error: 'The saved database unlock on this device could not be removed.', failures };
}

/** Tries every file, and returns why some remain. */
function removeFrom(folders: readonly string[]): string[] {
  const failures: string[] = [];
  for (const file of folders.flatMap((folder) => Object.values(filesIn(folder)))) {
    try {
      removeFileSync(file);
    } catch (error) {
      failures.push(`${basename(file)}: ${codeOf(error) || messageOf(error)}`);
    }
  }
  return failures;
}
