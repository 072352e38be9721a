import type { PublicSession } from '../../src/shared/channels/access.ts';
import type { PageContext } from '../page/context.ts';

/** The host ends idle sessions. Activity is reported to it at most this often. */
const TOUCH_INTERVAL_MS = 5 * 60_000;
/** `timeupdate` comes from a playing video: its user watches, and touches nothing. */
const WORK = ['keydown', 'pointerdown', 'wheel', 'touchstart', 'timeupdate'];

interface Needs {
  readonly api: Pick<PageContext['api'], 'authTouch' | 'authGetSession'>;
  readonly session: Pick<PublicSession, 'idleExpiresAt'>;
  readonly onExpired: () => void;
  /** The source of input events. */
  readonly events?: EventTarget;
}

/**
 * Keeps the session alive while the user works, and notices when it has ended. Returns a function that stops
 * tracking.
 */
export function trackSessionActivity({ api, session, onExpired, events = window }: Needs): () => void {
  const stopped = new AbortController();
  const { signal } = stopped;
  let lastTouchAt = Date.now();
  let expiryCheck: ReturnType<typeof setTimeout> | undefined;

  async function touch(): Promise<void> {
    if (Date.now() - lastTouchAt < TOUCH_INTERVAL_MS) return;
    lastTouchAt = Date.now();
    try {
      const answer = await api.authTouch();
      if (answer.ok) checkAt(answer.idleExpiresAt);
      else expire();
    } catch {
      // A workspace under recovery refuses this channel even for a valid session.
      await check();
    }
  }

  /** The host decides: other requests may have kept the session alive. */
  async function check(): Promise<void> {
    const answer = await api.authGetSession().catch(() => ({ ok: false }) as const);
    if (answer.ok) checkAt(answer.session.idleExpiresAt);
    else expire();
  }

  function checkAt(time: number): void {
    clearTimeout(expiryCheck);
    if (!signal.aborted) expiryCheck = setTimeout(check, Math.max(0, time - Date.now()));
  }

  function expire(): void {
    if (signal.aborted) return;
    stop();
    onExpired();
  }

  function stop(): void {
    stopped.abort();
    clearTimeout(expiryCheck);
  }

  for (const type of WORK) events.addEventListener(type, touch, { passive: true, capture: true, signal });
  checkAt(session.idleExpiresAt);
  return stop;
}
