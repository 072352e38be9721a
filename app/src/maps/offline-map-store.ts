import { mkdirSync } from 'node:fs';
import { basename } from 'node:path';
import { codeOf } from '../shared/errors.ts';
import type { InstalledMap, OfflineMapConfiguration } from '../shared/maps/offline-map-configuration.ts';
import type { MapChange, OfflineMapStatus } from '../shared/maps/offline-map-results.ts';
import type { PickedPath } from '../utils/files/index.ts';
import { logFor } from '../utils/rolling-log.ts';
import { classifyOfflineMapError, offlineMapError } from './offline-map-error.ts';
import { type CheckedMapPackage, isNotice } from './package/manifest.ts';
import type { PackageRules } from './package/package-jobs.ts';
import { assertPlainPath } from './plain-path.ts';
import { createMapChanges, type MapActivity, type WithLock } from './store/changes.ts';
import { createInstalledMap, isUntouched } from './store/installed-map.ts';
import { createMapRecords, type MapStoreState } from './store/records.ts';
import { createOfflineMapSelection, type OfflineMapSelection } from './store/selection.ts';
import { readVerified, respondFromState } from './store/serve-map.ts';

/** The status after a change, with what the change has committed. */
export type ChangedMapStatus = OfflineMapStatus & { readonly change: MapChange };

/** The map packages of this workstation, and the choice between offline and online maps. */
export interface OfflineMapStore {
  /** Whether a change is under way. */
  readonly busy: boolean;
  /** Reads only small records, so it may be called often. Never throws: a failure is part of the configuration. */
  configuration(): OfflineMapConfiguration;
  /** Verifies the installed package unless that has been done. Never rejects: a failure is part of the status. */
  status(options?: { readonly verify?: boolean }): Promise<OfflineMapStatus>;
  /**
   * Answers a `qel-map:` request from the installed package. Returns null only if online maps are known to be chosen:
   * no other request may leave the computer. Rejects if the package is damaged or the request was aborted.
   */
  respond(request: Request): Promise<Response | null>;
  /** The attribution and licence texts of the installed package. */
  notices(): Promise<string>;
  /** Takes `unknown`, since the page names the mode. */
  setEnabled(enabled: unknown): Promise<ChangedMapStatus>;
  importFile(source: PickedPath, options?: { readonly signal?: AbortSignal }): Promise<ChangedMapStatus>;
  /** Selects online maps and no package. The package files stay. */
  recover(): Promise<ChangedMapStatus>;
  /** As `recover`, and removes the package files. */
  remove(): Promise<ChangedMapStatus>;
  /** Closes the files of the installed package. The store opens them again when they are needed. */
  close(): Promise<void>;
}

interface Options extends PackageRules {
  /** The folder of the packages, beside the shared workspace folder. */
  readonly root: string;
  readonly withLock: WithLock;
}

const MAX_NOTICES_BYTES = 1024 ** 2;

const describeMap = ({ manifest }: CheckedMapPackage): InstalledMap => {
  const { id, name, version, dataDate, datasets, attribution } = manifest;
  return { id, name, version, dataDate, datasets, attribution };
};

export function initializeOfflineMaps({ root, withLock, ...rules }: Options): OfflineMapStore {
  const records = createMapRecords(root);
  const selection = createOfflineMapSelection(root, () => records.readState().enabled);
  const installed = createInstalledMap(root, rules);
  const activity: MapActivity = { isBusy: false, progress: null, cleanupWarning: null };
  /** How many requests are being answered from each installation. */
  const readers = new Map<string, number>();
  const isRead = (installationId: string) => (readers.get(installationId) ?? 0) > 0;
  prepareStorage(root, selection);

  async function status({ verify }: { readonly verify?: boolean } = {}): Promise<OfflineMapStatus> {
    const { known, enabled, error: unknownMode } = selection.mode();
    let state: MapStoreState | undefined;
    try {
      if (!known) throw unknownMode;
      if (!assertPlainPath(root)) throw offlineMapError('map_storage_access');
      state = records.readState();
      let opened = await installed.open(state, { verify });
      if (opened && ![...opened.files.values()].every(isUntouched)) {
        await installed.close();
        opened = await installed.open(state, { verify });
      }
      return {
        ok: true,
        enabled,
        ready: opened !== null,
        busy: activity.isBusy,
        progress: activity.progress,
        cleanupWarning: activity.cleanupWarning,
        digest: state.digest,
        installationId: state.installationId,
        map: opened && { ...describeMap(opened), size: opened.total },
      };
    } catch (error) {
      return {
        ok: false,
        enabled,
        ready: false,
        busy: activity.isBusy,
        recoveryNeeded: !state,
        ...(state && { digest: state.digest, installationId: state.installationId }),
        ...classifyOfflineMapError(error, { stage: state ? 'content' : 'state' }),
      };
    }
  }

  function configuration(): OfflineMapConfiguration {
    const { known, enabled, error: unknownMode } = selection.mode();
    let digest: string | null = null;
    try {
      if (!known) throw unknownMode;
      if (!enabled) return { enabled, digest, map: null };
      const state = records.readState();
      digest = state.digest;
      if (!digest || !state.installationId) return { enabled, digest, map: null };
      return {
        enabled,
        digest,
        installationId: state.installationId,
        map: describeMap(installed.describe(state)),
      };
    } catch (error) {
      return { enabled, digest, map: null, ...classifyOfflineMapError(error, { stage: 'configuration' }) };
    }
  }

  const changes = createMapChanges({
    root,
    rules,
    selection,
    records,
    installed,
    activity,
    isRead,
    withLock,
    status,
  });
  return {
    get busy() {
      return activity.isBusy;
    },
    configuration,
    status,
    async respond(request) {
      const { known, enabled } = selection.mode();
      if (!known) return new Response('Map selection unavailable.', { status: 503 });
      if (!enabled) return null;
      if (!assertPlainPath(root)) return new Response('Map storage unavailable.', { status: 503 });
      const state = records.readState();
      const reader = state.installationId ?? '';
      readers.set(reader, (readers.get(reader) ?? 0) + 1);
      try {
        return await respondFromState(request, state, installed);
      } finally {
        readers.set(reader, (readers.get(reader) ?? 0) - 1);
      }
    },
    async notices() {
      const opened = await installed.open(records.readState());
      if (!opened) throw offlineMapError('map_notices_unavailable');
      const files = [...opened.files.values()].filter(({ name }) => isNotice(name));
      if (files.reduce((total, { size }) => total + size, 0) > MAX_NOTICES_BYTES) {
        throw offlineMapError('map_notices_size');
      }
      const texts = await Promise.all(
        files.map(async (file) => `${basename(file.name)}\n${Buffer.from(await readVerified(file))}`),
      );
      return [opened.manifest.attribution, ...texts].join('\n\n');
    },
    ...changes,
    close: installed.close,
  };
}

/** A failure here keeps nobody from online maps: the status reports a missing folder, and an unmoved choice stays valid. */
function prepareStorage(root: string, selection: OfflineMapSelection): void {
  const report = (error: unknown) =>
    logFor('maps').warn('Offline map storage could not be prepared.', { code: codeOf(error) });
  try {
    mkdirSync(root, { recursive: true });
    selection.migrate().catch(report);
  } catch (error) {
    report(error);
  }
}
