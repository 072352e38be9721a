/**
 * Reserves a free name for a package. A lock file beside the name keeps every other export off it, also one in another
 * process. A lock left by a killed process is never removed; later exports take the next number.
 */
import { createHash } from 'node:crypto';
import { closeSync, fstatSync, openSync } from 'node:fs';
import { basename, dirname, join, parse } from 'node:path';
import { codeOf, QelError } from '../../shared/errors.ts';
import {
  assertArtifactPathIdentity,
  captureArtifactPathIdentity,
  type FileIdentityRecord,
  inspectFileIdentity,
  isNameTaken,
  removeFileSync,
  targetPathKey,
} from '../../utils/files/index.ts';

export interface NameReservation {
  readonly finalPath: string;
  /** The reserved name while it is free: the approval for `publishExportOutput`. */
  readonly destination: FileIdentityRecord;
  /** Throws if the lock or its folder was replaced, or an older version has locked the name. */
  assertHeld(): void;
  /** Removes the lock file. Throws if it is no longer this reservation's; later calls do nothing. */
  release(): void;
}

const MAX_SEQUENCE = 999;

/** Other installations on a shared drive look for the same lock names, so the lengths must stay. */
const FORMS = {
  folder: { lockDigits: 64, exhausted: 'A fresh package folder could not be reserved.' },
  zip: { lockDigits: 32, exhausted: 'A fresh package destination could not be reserved.' },
} as const;

export const invalidFolderPublication = (
  message = 'Folder export publication requires a prepared inventory and main-owned authority.',
): QelError => new QelError('QEL_EXPORT_FOLDER_INVALID', message);

export function numberedSiblingPath(desiredPath: string, sequence: number): string {
  const { dir, name, ext } = parse(desiredPath);
  return sequence ? join(dir, `${name}_${sequence}${ext}`) : desiredPath;
}

export function publicationLockPath(candidate: string, form: keyof typeof FORMS): string {
  const digest = createHash('sha256').update(targetPathKey(candidate)).digest('hex');
  return join(dirname(candidate), `.qel-publish-${digest.slice(0, FORMS[form].lockDigits)}.lock`);
}

/** Takes the desired name, or the first free one of `name_1` to `name_999`. */
export function reservePackageName(desiredPath: string, form: keyof typeof FORMS): NameReservation {
  for (let sequence = 0; sequence <= MAX_SEQUENCE; sequence++) {
    const candidate = numberedSiblingPath(desiredPath, sequence);
    const lock = takeLock(publicationLockPath(candidate, form));
    if (!lock) continue;
    const legacyLock = join(dirname(candidate), `.${basename(candidate)}.qel-publish.lock`);
    let destination: FileIdentityRecord | undefined;
    try {
      if (![candidate, legacyLock].some(isNameTaken)) destination = inspectFileIdentity(candidate);
    } finally {
      if (!destination) lock.release();
    }
    if (!destination) continue;
    const assertHeld = () => {
      lock.assertOwn();
      if (isNameTaken(legacyLock)) throw reservationChanged();
    };
    return { finalPath: candidate, destination, assertHeld, release: lock.release };
  }
  throw invalidFolderPublication(FORMS[form].exhausted);
}

export const reservationChanged = (): QelError =>
  invalidFolderPublication('The package reservation changed.');

/** Returns null if another export holds the lock. */
function takeLock(path: string) {
  let file: number;
  try {
    file = openSync(path, 'wx', 0o600);
  } catch (error) {
    if (codeOf(error) === 'EEXIST') return null;
    throw error;
  }
  try {
    const identity = captureArtifactPathIdentity(path);
    const [opened, named] = [fstatSync(file, { bigint: true }), identity.parents.at(-1)];
    if (named?.dev !== String(opened.dev) || named.ino !== String(opened.ino)) throw reservationChanged();
    const assertOwn = () => void assertArtifactPathIdentity(identity);
    let isOpen = true;
    function release(): void {
      if (!isOpen) return;
      isOpen = false;
      closeSync(file);
      removeFileSync(path, { verify: assertOwn });
    }
    return { assertOwn, release };
  } catch (error) {
    closeSync(file); // The file stays: it isn't proven to be ours.
    throw error;
  }
}
