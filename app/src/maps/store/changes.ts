import { randomUUID } from 'node:crypto';
import { mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { codeOf, messageOf } from '../../shared/errors.ts';
import type { MapChange } from '../../shared/maps/offline-map-results.ts';
import { isSha256 } from '../../shared/values/hash.ts';
import { isFileJobAuthorityRefusal, removeTree, renamePath } from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { attachOfflineMapContext, type MapStage, offlineMapError } from '../offline-map-error.ts';
import type { ChangedMapStatus, OfflineMapStore } from '../offline-map-store.ts';
import { type CheckedMapPackage, MANIFEST_FILE } from '../package/manifest.ts';
import { type ByteProgress, extractPackage, type PackageRules } from '../package/package-jobs.ts';
import type { InstalledMap } from './installed-map.ts';
import { beforePublishing } from './record-files.ts';
import { type AcceptedFloor, isInstallationId, type MapRecords } from './records.ts';
import type { OfflineMapSelection } from './selection.ts';

/** Runs work while no other instance changes the folder. */
export type WithLock = <Result>(
  folder: string,
  operation: string,
  work: () => Promise<Result>,
) => Promise<Result>;

/** What the changes tell the status. */
export interface MapActivity {
  isBusy: boolean;
  progress: ByteProgress | null;
  cleanupWarning: string | null;
}

interface Needs extends Pick<OfflineMapStore, 'status'> {
  readonly root: string;
  readonly rules: PackageRules;
  readonly selection: OfflineMapSelection;
  readonly records: MapRecords;
  readonly installed: InstalledMap;
  readonly activity: MapActivity;
  /** Whether a request is being answered from this installation. */
  readonly isRead: (installationId: string) => boolean;
  readonly withLock: WithLock;
}

/**
 * The changes of the offline maps. What a crash leaves, and what the next start and the next load make of it:
 *
 *   unpacking        a hidden folder `.import-…`; the next load removes it
 *   moved in place   a folder that no record names; the next load removes this, too
 *   floor raised     the old map stays in use, and no package older than the new one can be loaded
 *   state written    the new map is in use
 */
export function createMapChanges({
  root,
  rules,
  selection,
  records,
  installed,
  activity,
  isRead,
  withLock,
  status,
}: Needs): Pick<OfflineMapStore, 'importFile' | 'setEnabled' | 'recover' | 'remove'> {
  /** What now holds, as far as it can be read. */
  function readFacts(): MapChange {
    const { known, enabled } = selection.mode();
    const state = ifReadable(records.readState);
    const floor = ifReadable(records.accepted);
    return {
      enabled,
      modeKnown: known,
      ...(state && { digest: state.digest, generation: state.generation }),
      ...(floor && { preservedGeneration: floor.generation, acceptedDigest: floor.digest }),
    };
  }

  /** Makes one change at a time. The error of a change that stopped halfway tells what now holds. */
  async function change(
    stage: MapStage,
    intended: MapChange,
    work: () => Promise<ChangedMapStatus>,
  ): Promise<ChangedMapStatus> {
    if (activity.isBusy) throw offlineMapError('map_busy');
    activity.isBusy = true;
    try {
      return await withLock(selection.controlFolder, 'offline map selection', async () => {
        const before = readFacts();
        try {
          return await work();
        } catch (error) {
          const now = readFacts();
          if (isDeepStrictEqual(now, before)) throw error;
          throw attachOfflineMapContext(error, { stage, change: { ...intended, ...now } });
        }
      });
    } finally {
      activity.isBusy = false;
      activity.progress = null;
    }
  }

  const withPackages = <Result>(work: () => Promise<Result>): Promise<Result> =>
    withLock(root, 'offline map change', async () => {
      await records.prepare();
      return work();
    });

  async function pruneRetired(): Promise<void> {
    const { installationId, previousInstallationId } = records.readState();
    activity.cleanupWarning = null;
    for (const entry of readdirSync(root, { withFileTypes: true })) {
      const { name } = entry;
      const isOurs = entry.isDirectory() && isInstallationId(name.replace(/^\.import-/, ''));
      if (!isOurs || name === installationId || name === previousInstallationId) continue;
      if (isRead(name)) {
        activity.cleanupWarning = 'An older map is still in use. Cleanup will retry on the next import.';
        continue;
      }
      const folder = join(root, name);
      try {
        const isKnown = (child: string) => child === MANIFEST_FILE || isSha256(child);
        if (!readdirSync(folder).every(isKnown)) throw new Error('Unexpected retired map content.');
        await removeTree(folder, await beforePublishing(folder));
      } catch (error) {
        if (isFileJobAuthorityRefusal(error)) throw error;
        logFor('maps').warn('An older map could not be removed.', {
          code: codeOf(error),
          error: messageOf(error),
        });
        activity.cleanupWarning = 'An older map could not be removed. Cleanup will retry on the next import.';
      }
    }
  }

  async function install(
    source: string,
    { signal }: { readonly signal?: AbortSignal } = {},
  ): Promise<ChangedMapStatus> {
    await beforePublishing(root);
    await pruneRetired();
    const state = records.readState();
    const floor = records.accepted();
    const staging = join(root, `.import-${randomUUID()}`);
    const installationId = randomUUID();
    let checked: CheckedMapPackage;
    mkdirSync(staging);
    try {
      checked = await extractPackage(source, staging, {
        ...rules,
        signal,
        onManifest: (found) => assertAcceptable(found, floor),
        onProgress: (progress) => {
          activity.progress = progress;
        },
      });
      const checks = await beforePublishing(staging);
      signal?.throwIfAborted();
      await renamePath(staging, join(root, installationId), checks);
    } finally {
      await removeTree(staging);
    }

    const { digest, packageIdentity, manifest } = checked;
    const { generation } = manifest;
    const next = {
      ...state,
      digest,
      installationId,
      previousInstallationId: state.installationId,
      generation,
    };
    try {
      await records.writeStateAndFloor(next, floor);
    } catch (error) {
      // If the state names the folder nevertheless, the map is installed.
      if (ifReadable(records.readState)?.installationId !== installationId) {
        await removeTree(join(root, installationId));
      }
      throw attachOfflineMapContext(error, { stage: 'install', packageIdentity });
    }
    await pruneRetired();
    const { enabled } = selection.mode();
    return {
      ...(await status()),
      packageIdentity,
      change: { previousDigest: state.digest, digest, generation, enabled },
    };
  }

  async function reset({ removesFiles }: { readonly removesFiles: boolean }): Promise<ChangedMapStatus> {
    const floor = records.accepted();
    const { generation } = floor;
    await records.writeStateAndFloor(
      { enabled: false, digest: null, installationId: null, generation },
      floor,
    );
    await selection.write(false);
    await installed.close();
    if (removesFiles) await pruneRetired();
    return {
      ...(await status()),
      change: { enabled: false, preservedGeneration: generation, acceptedDigest: floor.digest },
    };
  }

  /** Keeps the record of earlier versions in step. Damage there must not keep anyone on offline maps. */
  async function mirrorChoice(enabled: boolean): Promise<void> {
    try {
      await withPackages(async () => records.writeState({ ...records.readState(), enabled }));
    } catch (error) {
      const isRefusal =
        isFileJobAuthorityRefusal(error) || codeOf(error) === 'QEL_WORKSPACE_MAINTENANCE_ACTIVE';
      if (enabled || isRefusal) throw error;
      logFor('maps').warn('The record of the installed map could not be changed.', { code: codeOf(error) });
    }
  }

  return {
    importFile: (source, options) =>
      change('install', {}, () => withPackages(() => install(source, options))),

    async setEnabled(enabled) {
      if (typeof enabled !== 'boolean') throw offlineMapError('map_selection_invalid');
      const { known, enabled: former } = selection.mode();
      const previousEnabled = known ? former : null;
      return change('selection', { previousEnabled, requestedEnabled: enabled }, async () => {
        await mirrorChoice(enabled);
        await selection.write(enabled);
        installed.forgetFailure();
        const { digest, generation } = readFacts();
        return {
          ...(await status({ verify: enabled })),
          ok: true,
          change: { previousEnabled, enabled, ...(generation !== undefined && { digest, generation }) },
        };
      });
    },

    recover: () =>
      change('selection', { requestedEnabled: false }, () =>
        withPackages(() => reset({ removesFiles: false })),
      ),

    remove: () =>
      change('selection', { requestedEnabled: false }, () =>
        withPackages(() => reset({ removesFiles: true })),
      ),
  };
}

/** A workstation never goes back to an earlier package, nor to another one of the same generation. */
function assertAcceptable({ manifest, digest }: CheckedMapPackage, floor: AcceptedFloor): void {
  if (manifest.generation < floor.generation) throw offlineMapError('map_generation_rollback');
  if (manifest.generation === floor.generation && floor.digest && digest !== floor.digest) {
    throw offlineMapError('map_generation_conflict');
  }
}

function ifReadable<Value>(read: () => Value): Value | undefined {
  try {
    return read();
  } catch {
    return undefined; // Damaged records are reported by the change that needs them.
  }
}
