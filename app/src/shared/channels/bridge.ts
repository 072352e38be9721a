import { messageOf } from '../errors.ts';
import type { HostLink } from '../host-meta.ts';
import type { OfferedFile } from '../page-messages.ts';
import { readText } from '../values/read.ts';
import type { ChannelTable } from './define.ts';
import type { PushEvents } from './events.ts';
import { channels, type QelBridge } from './index.ts';

type Unsubscribe = () => void;
type Listener<Event extends keyof PushEvents> = (data: PushEvents[Event]) => void;
type Subscribe<Event extends keyof PushEvents> = (listener: Listener<Event>) => Unsubscribe;

/** What the page asks of its bridge beyond requests. */
interface BridgeMembers {
  authSetSessionToken(token?: string): { readonly ok: true };
  authClearSessionToken(): { readonly ok: true };
  /** Fires once per session, when the host no longer knows the session. */
  onAuthRequired(listener: () => void): Unsubscribe;
  /** Returns '' for a file that lies nowhere on this computer. */
  getPathForDroppedFile(file: unknown): Promise<string>;
  /** Asks the user where to save a text. The page can't download: a download link can open any local file. */
  offerFile(file: OfferedFile): void;
  closeWindow(): void;

  readonly onMapsChanged: Subscribe<'maps:changed'>;
  readonly onWorkstationLocked: Subscribe<'auth:workstationLocked'>;
  readonly onWindowHeld: Subscribe<'window:held'>;
  readonly onGlobalHeatMapExportProgress: Subscribe<'globalHeatMap:exportProgress'>;
  readonly onCaseExportFullProgress: Subscribe<'case:exportFullProgress'>;
  readonly onPackageVerifyZipProgress: Subscribe<'package:verifyZipProgress'>;
  readonly onReconClipImportProgress: Subscribe<'recon:clipImportProgress'>;
  onPreparePlaybackProgress(listener: Listener<'recon:preparePlaybackProgress'>): void;
  offPreparePlaybackProgress(): void;
  onFileJobProgress(listener: Listener<'file-job:progress'>): void;
  offFileJobProgress(): void;
}

/** Everything that the page can do outside itself. */
export type QelApi = QelBridge & BridgeMembers;

export function createBridge(link: HostLink): QelApi {
  const { request, ...session } = followSession(link);
  const requests = Object.entries<ChannelTable[string]>(channels).map(([member, channel]) => [
    member,
    (...args: unknown[]) => request(channel, channel.toPayload(...args)),
  ]);

  const subscribeTo =
    <Event extends keyof PushEvents>(event: Event): Subscribe<Event> =>
    (listener) =>
      link.subscribe(event, (data) => listener(data as PushEvents[Event]));
  /** A failing progress listener must not fail the work. */
  const subscribeQuietlyTo =
    <Event extends keyof PushEvents>(event: Event): Subscribe<Event> =>
    (listener) =>
      subscribeTo(event)((data) => callQuietly(() => listener(data)));
  const playback = endedTogether(subscribeTo('recon:preparePlaybackProgress'));
  const fileJobs = endedTogether(subscribeTo('file-job:progress'));

  return Object.freeze({
    ...(Object.fromEntries(requests) as QelBridge),
    ...session,
    getPathForDroppedFile: (file: unknown) => link.pathOfFile(file).catch(() => ''),
    offerFile: (file: OfferedFile) => link.offerFile(file),
    closeWindow: () => link.closeWindow(),
    onMapsChanged: subscribeTo('maps:changed'),
    onWorkstationLocked: subscribeTo('auth:workstationLocked'),
    onWindowHeld: subscribeTo('window:held'),
    onGlobalHeatMapExportProgress: subscribeQuietlyTo('globalHeatMap:exportProgress'),
    onCaseExportFullProgress: subscribeQuietlyTo('case:exportFullProgress'),
    onPackageVerifyZipProgress: subscribeQuietlyTo('package:verifyZipProgress'),
    onReconClipImportProgress: subscribeQuietlyTo('recon:clipImportProgress'),
    onPreparePlaybackProgress: playback.on,
    offPreparePlaybackProgress: playback.off,
    onFileJobProgress: fileJobs.on,
    offFileJobProgress: fileJobs.off,
  });
}

/** Sends requests in the name of the current session, and notices when the host has forgotten it. */
function followSession(link: HostLink) {
  const authRequiredListeners = new Set<() => void>();
  let currentToken = '';
  let authRequiredNotified = false;

  function changeSession(token: string) {
    currentToken = token;
    authRequiredNotified = false;
    link.forgetAnswers(); // The next user may not be allowed to see them.
    return { ok: true } as const;
  }

  function notifyAuthRequired(): void {
    if (authRequiredNotified) return;
    authRequiredNotified = true;
    queueMicrotask(() => {
      for (const listener of [...authRequiredListeners]) callQuietly(listener);
    });
  }

  return {
    async request({ name, access }: ChannelTable[string], payload: unknown): Promise<unknown> {
      const token = access === 'open' || access === 'before sign-in' ? '' : currentToken;
      try {
        return await link.request(name, withToken(token, payload));
      } catch (refusal) {
        // A slow request of an earlier session must not end the one that is current now.
        if (token && token === currentToken && /not authenticated/i.test(messageOf(refusal)))
          notifyAuthRequired();
        throw refusal;
      }
    },
    authSetSessionToken: (token?: string) => changeSession(readText(token)),
    authClearSessionToken: () => changeSession(''),
    onAuthRequired(listener: () => void): Unsubscribe {
      authRequiredListeners.add(listener);
      return () => authRequiredListeners.delete(listener);
    },
  };
}

/** A copy of the payload that carries the token, unless the payload has one of its own. */
function withToken(token: string, payload: unknown = {}): unknown {
  if (typeof payload !== 'object' || payload === null || Array.isArray(payload)) return payload;
  return token ? { token, ...payload } : { ...payload };
}

function callQuietly(listener: () => void): void {
  try {
    listener();
  } catch {
    // A listener's failure must not break the bridge.
  }
}

/** For events whose listeners are all removed at once. */
function endedTogether<Event extends keyof PushEvents>(subscribe: Subscribe<Event>) {
  const subscriptions: Unsubscribe[] = [];
  return {
    on(listener: Listener<Event>): void {
      subscriptions.push(subscribe(listener));
    },
    off(): void {
      for (const unsubscribe of subscriptions.splice(0)) unsubscribe();
    },
  };
}
