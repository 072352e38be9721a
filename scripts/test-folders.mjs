/**
 * Loaded before each test bundle: gives it a temporary and a local folder of its own, below the run's. Bundles run in
 * parallel and would otherwise see each other's staged files.
 */
import { mkdtempSync } from 'node:fs';
import { sep } from 'node:path';

const runFolder = process.env.KESTRUNE_TEST_RUN;
if (runFolder) {
  delete process.env.KESTRUNE_TEST_RUN; // Workers and forks load this file too, and must keep their bundle's folder.
  const folder = mkdtempSync(runFolder + sep); // A short name, because the path of a socket has a limit.
  for (const name of ['TMPDIR', 'TEMP', 'TMP', 'XDG_CONFIG_HOME', 'LOCALAPPDATA']) process.env[name] = folder;
}

// The SQLite driver asks for a report to learn the C library. Taken later, the report's own stack trace would decode the
// bundle's whole source map, in every thread.
const report = process.report.getReport();
process.report.getReport = () => report;
