import type { OfflineMapConfiguration } from './maps/offline-map-configuration.ts';
import type { OfferedFile } from './page-messages.ts';

/** The application's metadata, available before the page's first script runs. */
export interface HostMeta {
  readonly version: string;
  readonly productName: string;
  readonly shortName: string;
  readonly buildLabel: string;
  readonly offlineMaps: OfflineMapConfiguration;
}

/** What the desktop shell gives the bridge script: the way to the host and back. */
export interface HostLink {
  /** The host's `HostMeta`, or whatever came in its place. */
  readonly meta: unknown;
  /** Rejects with the host's refusal; only its code and message cross. */
  request(channel: string, payload: unknown): Promise<unknown>;
  /** Calls the listener with each notice's data; returns the remover. */
  subscribe(event: string, listener: (data: unknown) => void): () => void;
  /** Where a chosen or dropped file lies on this computer, or '' when the shell can't tell. */
  pathOfFile(file: unknown): Promise<string>;
  offerFile(file: OfferedFile): void;
  closeWindow(): void;
  /** Drops what the link has kept of earlier answers. */
  forgetAnswers(): void;
}
