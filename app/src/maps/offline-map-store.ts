import type { OfflineMapConfiguration } from '../shared/maps/offline-map-configuration.ts';
import type { MapChange, MapPackageIdentity, OfflineMapStatus } from '../shared/maps/offline-map-results.ts';
import type { PickedPath } from '../utils/files/index.ts';

/** The status after a change, with what the change has committed. */
export type ChangedMapStatus = OfflineMapStatus & { readonly change: MapChange };

export interface MapImportOptions {
  readonly signal?: AbortSignal;
  /** Called once the package's signature and manifest have been checked. */
  readonly onManifest?: (identity: MapPackageIdentity) => void;
}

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
  importFile(source: PickedPath, options?: MapImportOptions): Promise<ChangedMapStatus>;
  /** Selects online maps and no package. The package files stay. */
  recover(): Promise<ChangedMapStatus>;
  /** As `recover`, and removes the package files. */
  remove(): Promise<ChangedMapStatus>;
  /** Closes the files of the installed package. The store opens them again when they are needed. */
  close(): Promise<void>;
}
