/*
 * Gives each operation a private folder under one root, in which files can be verified before they
 * are published. A request first passes admission, then the root is prepared and free space is
 * checked, and only then are the folder and its owner record made. The map of reserved bytes ties
 * these steps together: its size is the number of active operations and its sum is the space
 * already promised. The returned operation rewrites its owner record as it gains build folders or
 * a publication, and ends through retain or cleanup, which both free the slot.
 */
import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { QelError } from '../../../shared/errors.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { getQelTempRoot } from '../../qel-temp-root.ts';
import {
  type ArtifactPathIdentity,
  assertArtifactPathIdentity,
  captureArtifactPathIdentity,
  isExistingDirectoryIdentity,
} from '../artifact-path-identity.ts';
import { isSamePath } from '../capture/candidates.ts';
import { flushFolder } from '../durable-json.ts';
import { freeBytes } from '../free-bytes.ts';
import { assertPrivateStagingAccess } from '../private-staging-access.ts';
import {
  removeEmptyFolderSync,
  removeFileSync,
  removeTree,
  removeTreeSync,
  verifyOnRetry,
} from '../rename-remove.ts';
import { createAdmission } from './admission.ts';
import {
  compactBuildFolder,
  hasBuildFolderName,
  MAX_BUILD_FOLDERS,
  makeBuildFolder,
  markBuildFolder,
} from './build-folders.ts';
import { isSettled } from './leftovers.ts';
import {
  assertOwnerFits,
  OWNER_FILE,
  readOwner,
  stagingUnavailable,
  thisOwner,
  writeOwner,
} from './owner-record.ts';
import { type ProbeOwner, probeOwner } from './probe-owner.ts';
import { inspectIntegrityPublicationJournal, JOURNAL_FILE } from './read-journal.ts';
import { createStagingSweep } from './staging-sweep.ts';
import type {
  IntegrityStaging,
  IntegrityStagingOperation,
  StagingOwnerRecord,
  StagingRequest,
} from './staging-types.ts';

/**
 * Added on top of the estimate unless the request brings its own margin.
 */
const SPACE_MARGIN_BYTES = 64 * 1024 * 1024;
/** Build folders must leave this much of an owner record free, for the journal's pointer. */
const POINTER_RESERVE_BYTES = 1024;

/**
 * Slots and reservations live inside one instance, so a second instance on the same root would not
 * count the operations of the first.
 */
let shared: IntegrityStaging | undefined;

/** The staging that all captures and publications of this process share. */
export function getIntegrityStaging(): IntegrityStaging {
  shared ??= createIntegrityStaging();
  return shared;
}

export function createIntegrityStaging({
  root = join(getQelTempRoot(), 'integrity'),
  probe = probeOwner,
}: {
  readonly root?: string;
  readonly probe?: ProbeOwner;
} = {}): IntegrityStaging {
  /** The bytes reserved by each active operation of this process. */
  const reserved = new Map<string, number>();
  // Reads the map's size at the time of asking, so the count of active operations needs no
  // separate upkeep.
  const admission = createAdmission(() => reserved.size);
  const sweepFolders = createStagingSweep({ root, probe, isActive: (id) => reserved.has(id) });
  // Concurrent callers share one preparation, and a successful one is kept for the life of the
  // instance.
  let preparing: Promise<ArtifactPathIdentity> | undefined;
  let sweeping: Promise<unknown> = Promise.resolve();

  /** A failed attempt is forgotten, so that the next one may succeed. */
  async function prepare(): Promise<void> {
    preparing ??= prepareRoot(root).catch((error) => {
      preparing = undefined;
      throw error;
    });
    // Checked on each call, so a root that was replaced after its preparation is refused.
    assertArtifactPathIdentity(await preparing);
  }

  // The entry must go before the next request is admitted, since admission counts the entries.
  // Calling this twice for one id, as retain followed by cleanup does, removes nothing more from
  // the map.
  function release(id: string): void {
    reserved.delete(id);
    admission.admitNext();
  }

  async function begin({ estimatedBytes, spaceMarginBytes = SPACE_MARGIN_BYTES }: StagingRequest) {
    await prepare();
    // A reservation counts in full until its release, even if part of it is already written and so
    // missing from the free space. The check therefore errs toward refusing.
    const promised = [...reserved.values()].reduce((sum, bytes) => sum + bytes, 0);
    const free = freeBytes(root);
    // Unknown free space, given as null, skips the check, and an exact fit passes. The byte
    // figures must be whole numbers, because BigInt throws on a fraction.
    if (free !== null && free < BigInt(promised + estimatedBytes + spaceMarginBytes)) {
      throw new QelError(
        'QEL_INTEGRITY_SPACE',
        'There is not enough free space for verified staging. Originals have not been changed.',
      );
    }
    const owner = await createOperation(root, estimatedBytes);
    // Reserved only once the folder and its record exist, so a failed creation leaves no entry to
    // release.
    reserved.set(owner.id, estimatedBytes);
    return openOperation(owner, () => release(owner.id));
  }

  return Object.freeze({
    root,
    begin: (request: StagingRequest) => admission.admit(request.signal, () => begin(request)),
    sweep(options) {
      // Each sweep starts after the one before it has ended, so two sweeps of this instance never
      // overlap.
      const sweep = sweeping.then(prepare).then(() => sweepFolders(options));
      // The chain swallows the failure so that later sweeps still run, while the caller gets the
      // rejection through the returned promise.
      sweeping = sweep.catch(() => {});
      return sweep;
    },
  } satisfies IntegrityStaging);
}

async function prepareRoot(root: string): Promise<ArtifactPathIdentity> {
  const parent = captureArtifactPathIdentity(dirname(root));
  if (!isExistingDirectoryIdentity(parent)) throw stagingUnavailable('The staging parent is unavailable.');
  // A recursive mkdirSync returns undefined if the folder was already there, which tells the
  // access check whether this call made it.
  const created = mkdirSync(root, { recursive: true, mode: 0o700 }) !== undefined;
  // Confirms that the parent was not exchanged while the root was being made.
  assertArtifactPathIdentity(parent);
  const identity = captureArtifactPathIdentity(root);
  await assertPrivateStagingAccess(root, { created });
  return identity;
}

async function createOperation(root: string, reservedBytes: number): Promise<StagingOwnerRecord> {
  const id = randomUUID();
  const directory = join(root, id);
  // Without the recursive option this throws if the name is taken, so an existing folder is never
  // adopted.
  mkdirSync(directory, { mode: 0o700 });
  const identity = captureArtifactPathIdentity(directory);
  try {
    await assertPrivateStagingAccess(directory, { created: true });
    const owner: StagingOwnerRecord = {
      product: 'kestrune',
      version: 1,
      id,
      ...thisOwner,
      createdAt: isoNow(),
      state: 'temporary',
      reservedBytes,
      identity: assertArtifactPathIdentity(identity),
    };
    writeOwner(owner);
    flushFolder(root); // Must survive a power cut: the journal may describe files on another volume.
    return owner;
  } catch (error) {
    // Removes the unfinished folder only while it is still the one created above.
    removeTreeSync(directory, { verify: () => assertArtifactPathIdentity(identity) });
    throw error;
  }
}

function openOperation(first: StagingOwnerRecord, release: () => void): IntegrityStagingOperation {
  const { id, identity } = first;
  const directory = identity.targetPath;
  let owner = first;

  // The copy in memory changes only after the write succeeds, so the next update never builds on a
  // record that failed to reach the disk.
  function replaceOwner(next: StagingOwnerRecord): void {
    assertArtifactPathIdentity(identity);
    writeOwner(next);
    owner = next;
  }

  return Object.freeze({
    id,
    directory,

    updatePublicationPointer(publication) {
      const next = { ...owner, publication };
      // Reserves nothing, because this is the pointer that build folders leave 1024 bytes for.
      assertOwnerFits(next, 0, 'Publication ownership exceeds its bound.');
      replaceOwner(next);
    },

    registerWorkspace(given) {
      const path = resolve(given);
      const known = owner.workspaces ?? [];
      // Registering a folder again does nothing. The resolved path has lost any trailing slash, so
      // "/a/.b.partial-1/" matches "/a/.b.partial-1".
      if (known.some((folder) => isSamePath(folder.path, path))) return;
      if (known.length === MAX_BUILD_FOLDERS) {
        throw stagingUnavailable('Too many build folders for one operation.');
      }
      // Runs twice for a folder that doesn't exist yet: first with the bare path, then with the
      // identity of the folder just made. Both runs extend the same earlier list, so the second
      // entry replaces the first and the folder takes one place.
      function record(): ArtifactPathIdentity {
        const found = captureArtifactPathIdentity(path);
        if (!hasBuildFolderName(path) || (found.exists && !isExistingDirectoryIdentity(found))) {
          throw stagingUnavailable('Only an existing hidden partial build folder can be registered.');
        }
        const next = { ...owner, workspaces: [...known, compactBuildFolder(found)] };
        assertOwnerFits(next, POINTER_RESERVE_BYTES, 'The build folder path is too long to register.');
        replaceOwner(next);
        return found;
      }
      // Recorded before each step, or the sweep would never find what a crash leaves after it.
      if (!record().exists) {
        makeBuildFolder(path);
        record();
      }
      markBuildFolder(path, owner);
    },

    retain: release,

    async cleanup() {
      try {
        assertArtifactPathIdentity(identity);
        // A recorded publication blocks removal until its journal shows it settled, since the
        // journal is what recovery works from.
        if (readOwner(directory).publication && !isPublicationSettled(directory)) {
          throw new QelError(
            'QEL_INTEGRITY_PUBLICATION_PENDING',
            'Publication recovery is pending. Its journal was retained.',
          );
        }
        await removeOperation(identity);
      } finally {
        // Frees the slot and the reservation even if cleanup fails, so a folder that stays behind
        // doesn't hold up waiting requests.
        release();
      }
    },
  } satisfies IntegrityStagingOperation);
}

/**
 * A complete journal is enough by itself, but an abandoned one also needs every candidate and
 * replaced output to be gone. If no journal is found, the publication counts as pending.
 */
function isPublicationSettled(directory: string): boolean {
  const journal = inspectIntegrityPublicationJournal(directory);
  return (
    journal?.phase === 'complete' || (journal?.phase === 'abandoned' && journal.entries.every(isSettled))
  );
}

/** Removes journal and owner record last, so that the sweep can still identify the folder after a crash. */
async function removeOperation(identity: ArtifactPathIdentity): Promise<void> {
  const directory = identity.targetPath;
  const retry = verifyOnRetry(() => assertArtifactPathIdentity(identity));
  // The order matters: the owner record goes after the journal, so a crash between the two leaves
  // a folder that can still be matched to its operation.
  const last = [JOURNAL_FILE, OWNER_FILE];
  for (const name of readdirSync(directory)) {
    if (!last.includes(name)) await removeTree(join(directory, name), retry);
  }
  for (const name of last) removeFileSync(join(directory, name), retry);
  removeEmptyFolderSync(directory, retry);
}
