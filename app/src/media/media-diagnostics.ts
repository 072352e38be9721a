import type { MediaDiagnosticsEntry } from '../shared/recon/recon-answers.ts';
import { isoNow } from '../shared/values/time.ts';

const MAX_ENTRIES = 100;
const entries: MediaDiagnosticsEntry[] = [];

/** Notes one piece of media work for the diagnostics of this run. */
export function appendDiagnosticEntry(entry: Omit<MediaDiagnosticsEntry, 'timestamp'>): void {
  entries.push({ ...entry, timestamp: isoNow() });
  if (entries.length > MAX_ENTRIES) entries.shift();
}

/** The newest entries, oldest first. */
export const getSessionDiagnostics = (): readonly MediaDiagnosticsEntry[] => [...entries];
