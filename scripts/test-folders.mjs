/**
 * Loaded before each test bundle: gives it a temporary and a local folder of its own, below the run's. Bundles run in
 * parallel and would otherwise see each other's staged files. Also keeps the test runner from hanging.
 */
import { mkdtempSync, rmSync } from 'node:fs';
import { sep } from 'node:path';

const runFolder = process.env.KESTRUNE_TEST_RUN;
if (runFolder) {
  delete process.env.KESTRUNE_TEST_RUN; // Workers and forks load this file too, and must keep their bundle's folder.
  const folder = mkdtempSync(runFolder + sep); // A short name, because the path of a socket has a limit.
  for (const name of ['TMPDIR', 'TEMP', 'TMP', 'XDG_CONFIG_HOME', 'LOCALAPPDATA']) process.env[name] = folder;
  // All bundles together would leave gigabytes, and some systems keep the temporary folder in memory.
  process.on('exit', () => {
    try {
      rmSync(folder, { recursive: true, force: true });
    } catch {
      // A browser that is still ending may write there. The rest goes with the run's folder.
    }
  });
  const { stdout } = process;
  const write = stdout.write.bind(stdout);
  stdout.write = (chunk, ...rest) => write(endsSizeInFf(chunk) ? withLongerSize(chunk) : chunk, ...rest);
}

/**
 * Each result goes to the runner as a message: two marks, four bytes with its size, and the result. If one read of the
 * runner ends in a size that ends in 0xFF, it takes the rest for garbage and never returns.
 */
function endsSizeInFf(chunk) {
  return chunk[0] === 0xff && chunk[1] === 0x0f && chunk[5] === 0xff;
}

/** The runner ignores a byte after the result. */
function withLongerSize(message) {
  const longer = Buffer.concat([message, Buffer.alloc(1)]);
  longer.writeUInt32BE(message.readUInt32BE(2) + 1, 2);
  return longer;
}

// The SQLite driver asks for a report to learn the C library. Taken later, the report's own stack trace would decode the
// bundle's whole source map, in every thread. On Windows, a report from a thread can end the process.
if (process.platform !== 'win32') {
  const report = process.report.getReport();
  process.report.getReport = () => report;
}
