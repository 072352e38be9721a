import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createRequire } from 'node:module';
import type { TestContext } from 'node:test';

/** SQLite opens a file without letting others rename or delete it meanwhile; Node.js always lets them. */
const SCANNER = `
  const [driver, folder, heldMs, isRepeated] = process.argv.slice(1);
  const Database = require(driver);
  const { readdirSync } = require('node:fs');
  const { join } = require('node:path');
  const seen = new Set();
  function scan() {
    for (const entry of readdirSync(folder, { recursive: true, withFileTypes: true })) {
      const path = join(entry.parentPath, entry.name);
      if (!entry.isFile() || seen.has(path)) continue;
      try {
        const file = new Database(path, { readonly: true });
        seen.add(path);
        setTimeout(() => file.close(), Number(heldMs));
        if (isRepeated) setTimeout(() => seen.delete(path), 10 * Number(heldMs));
        console.log(path);
      } catch {} // The file has gone, or is still being written.
    }
  }
  scan();
  console.log('ready');
  // With pauses: a process that always scans closes its files late on a busy computer.
  setInterval(() => {
    try {
      scan();
    } catch {} // A folder has gone.
  }, 10);
`;

/**
 * Scans a folder until the test ends, as a virus scanner does: another process opens each file that is there or that
 * appears, and holds it for a moment. On Windows nobody can rename or delete it meanwhile. When this returns, all files
 * that were there are held. `held` tells which files have been. With `isRepeated` each file is held a tenth of the time,
 * for work whose decisive step comes late.
 */
export async function scanFiles(
  t: TestContext,
  folder: string,
  { heldMs = 300, isRepeated = false } = {},
): Promise<{ readonly held: () => string[] }> {
  const driver = createRequire(import.meta.url).resolve('better-sqlite3-multiple-ciphers');
  const options = [`${heldMs}`, ...(isRepeated ? ['repeated'] : [])];
  const scanner = spawn(process.execPath, ['-e', SCANNER, driver, folder, ...options], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  t.after(async () => {
    scanner.kill();
    if (scanner.exitCode === null && scanner.signalCode === null) await once(scanner, 'exit');
  });
  let lines: string[] = [];
  let text = '';
  scanner.stdout.setEncoding('utf8').on('data', (more: string) => {
    text += more;
    lines = text.split(/\r?\n/);
  });
  while (!lines.includes('ready')) await once(scanner.stdout, 'data');
  return { held: () => lines.filter((line) => line && line !== 'ready') };
}
