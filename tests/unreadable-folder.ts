import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import type { TestContext } from 'node:test';

/**
 * Until the test ends, every look at the folder, or at what is in it, fails with this code: `EPERM` in the private folder of
 * another Windows user, `UNKNOWN` on a drive that isn't ready.
 */
export function pretendUnreadable(t: TestContext, folder: string, code: string): void {
  for (const name of ['lstatSync', 'realpathSync', 'writeFileSync'] as const) {
    const look = fs[name] as (path: fs.PathLike, ...given: unknown[]) => unknown;
    t.mock.method(fs, name, (path: fs.PathLike, ...given: unknown[]) => {
      if (String(path).startsWith(folder)) throw Object.assign(new Error('denied'), { code });
      return look(path, ...given);
    });
  }
  syncBuiltinESMExports();
  t.after(() => {
    t.mock.restoreAll();
    syncBuiltinESMExports();
  });
}
