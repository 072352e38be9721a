import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { newFolder } from './open-app.ts';

/** Puts a fake lock monitor on the application's `PATH`. It reports a locked workstation whenever the test calls `lock`. */
export function lockableWorkstation() {
  const folder = newFolder('workstation');
  const locked = join(folder, 'locked');
  writeFileSync(
    join(folder, 'setpriv'),
    `#!/bin/sh\nwhile [ -d '${folder}' ]; do rm '${locked}' 2>&- && echo '.PrepareForSleep (true'; sleep 0.05; done\n`,
    { mode: 0o755 },
  );
  return {
    environment: { PATH: `${folder}:${process.env.PATH}` },
    lock: () => writeFileSync(locked, ''),
  };
}
