import type { OfflineMapConfiguration } from '../host-meta.ts';

/** What the host tells the page without being asked, and what each notice carries. */
export interface PushEvents {
  'auth:workstationLocked': undefined;
  'maps:changed': OfflineMapConfiguration;
  'file-job:progress': object;
  'maintenance-job:status': object;
  'case:exportFullProgress': object;
  'package:verifyZipProgress': object;
  'globalHeatMap:exportProgress': object;
  'recon:clipImportProgress': object;
  'recon:preparePlaybackProgress': object;
}
