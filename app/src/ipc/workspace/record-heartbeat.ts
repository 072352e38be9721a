import { utimesSync } from 'node:fs';
import { codeOf, messageOf } from '../../shared/errors.ts';
import { logFor } from '../../utils/rolling-log.ts';

const LEASE_HEARTBEAT_INTERVAL_MS = 60_000;

const log = logFor('workspace-coordination');

/** Touches the record regularly. Returns a function that stops the heartbeat. */
export function startHeartbeat(path: string): () => void {
  let failures = 0;
  const timer = setInterval(() => {
    try {
      const now = new Date();
      utimesSync(path, now, now);
    } catch (error) {
      if (codeOf(error) === 'ENOENT') return; // Someone removed the record by hand: don't recreate it.
      failures++;
      if (failures === 1 || failures % 5 === 0) {
        const detail = { path, failures, errorCode: codeOf(error), error: messageOf(error) };
        log.warn('Workspace lease heartbeat failed.', detail);
      }
      return;
    }
    if (failures) log.info('Workspace lease heartbeat recovered.', { path, priorFailures: failures });
    failures = 0;
  }, LEASE_HEARTBEAT_INTERVAL_MS);
  timer.unref();
  return () => clearInterval(timer);
}
