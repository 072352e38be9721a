import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { newFolder } from './open-app.ts';

/** A workstation that locks when the test says so: what tells the application stands in place of the system's own. */
export function lockableWorkstation() {
  const folder = newFolder('workstation');
  const locked = join(folder, 'locked');
  writeFileSync(
    join(folder, 'setpriv'),
    `#!/bin/sh\nwhile [ ! -e '${locked}' ]; do sleep 0.05; done\necho '.PrepareForSleep (true'\n`,
    { mode: 0o755 },
  );
  return {
    environment: { PATH: `${folder}:${process.env.PATH}` },
    lock: () => writeFileSync(locked, ''),
  };
}
