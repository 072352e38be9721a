import type { PublicSession } from '../../src/shared/channels/access.ts';
import type { PageContext } from '../page/context.ts';

/** The host ends a session that idles; it hears of the user's work no oftener than this. */
const TOUCH_INTERVAL_MS = 5 * 60_000;
const WORK = ['keydown', 'pointerdown', 'wheel', 'touchstart'];

interface Needs {
  readonly api: Pick<PageContext['api'], 'authTouch' | 'authGetSession'>;
  readonly session: Pick<PublicSession, 'idleExpiresAt'>;
  readonly onExpired: () => void;
  /** Where the user's work is heard. */
  readonly events?: EventTarget;
}

/** Keeps the host's session alive while its user works, and notices when it has ended. Answers how to stop. */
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
      // A workspace under repair refuses this channel, though the session lives.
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
