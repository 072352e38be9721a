import type { FILE_JOB_WORDS } from '../file-job-words.ts';
import type { OfflineMapConfiguration } from '../maps/offline-map-configuration.ts';

/** The progress of a file job. Jobs may add members of their own. */
export interface FileJobProgressEvent {
  /** Cancels the job; empty for a notice that belongs to none. */
  readonly jobId: string;
  readonly type: keyof typeof FILE_JOB_WORDS;
  /** The page's own id for the work, or ''. */
  readonly operationId: string;
  readonly kind: 'progress' | 'done' | 'error' | 'cancelled' | 'timeout';
  /** In whole percent; null where none applies. */
  readonly progress?: number | null;
  readonly currentStep?: string;
  readonly [detail: string]: unknown;
}

export interface MaintenanceJobStatusEvent {
  readonly jobId: string;
  readonly type: string;
  readonly kind: 'queued' | 'started' | 'progress' | 'done' | 'error';
  readonly [detail: string]: unknown;
}

export interface FullExportProgressEvent {
  readonly caseId: number | null;
  readonly operationId: string;
  readonly currentStep: string;
  readonly transferred?: number;
  readonly totalBytes?: number;
}

export interface ZipCheckProgressEvent {
  readonly requestId: string;
  readonly phase: 'selected' | 'verifying';
  readonly completed: number;
  readonly total: number;
  readonly bytesProcessed: number;
  readonly totalBytes: number;
}

export interface HeatMapExportProgressEvent {
  readonly operationId: string;
  readonly phase: string;
  readonly message: string;
  readonly percent: number;
}

export interface ClipImportProgressEvent {
  readonly sessionId: number | null;
  readonly phase: 'selected';
  readonly fileCount: number;
}

export interface PlaybackProgressEvent {
  readonly clipId: number;
  readonly percent: number;
  readonly strategy: 'remux' | 'transcode';
}

/** The events that the host pushes to the page, with their payloads. */
export interface PushEvents {
  'auth:workstationLocked': undefined;
  /** The user has closed the window, but the page objects, and it stays open. */
  'window:held': undefined;
  'maps:changed': OfflineMapConfiguration;
  'file-job:progress': FileJobProgressEvent;
  'maintenance-job:status': MaintenanceJobStatusEvent;
  'case:exportFullProgress': FullExportProgressEvent;
  'package:verifyZipProgress': ZipCheckProgressEvent;
  'globalHeatMap:exportProgress': HeatMapExportProgressEvent;
  'recon:clipImportProgress': ClipImportProgressEvent;
  'recon:preparePlaybackProgress': PlaybackProgressEvent;
}
