/** `./start` imports this file, too, before anything is installed or built. */
import { accessSync, constants, readFileSync, realpathSync, statSync } from 'node:fs';
import { posix } from 'node:path';

const NAMES = ['chromium', 'google-chrome', 'google-chrome-stable', 'microsoft-edge', 'chromium-browser'];

/** The browsers on the PATH that can draw the window. */
export function findLinuxBrowsers({ PATH = '' }) {
  const folders = PATH.split(':').filter(Boolean);
  const paths = folders.flatMap((folder) => NAMES.map((name) => posix.join(folder, name)));
  return paths.filter((path) => isReadable(path) && !isSnap(path));
}

function isReadable(path) {
  try {
    accessSync(path, constants.R_OK);
    return true;
  } catch {
    return false;
  }
}

/** A snap can't reach our profile, which lies in a hidden folder. */
function isSnap(path) {
  const file = realpathSync(path); // A snap's programs are links to `snap`.
  if (path.includes('/snap/bin/') || file.endsWith('/snap')) return true;
  const stats = statSync(file);
  // On Ubuntu, `chromium-browser` is a short script that starts the snap.
  return stats.isFile() && stats.size < 10_000 && readFileSync(file, 'utf8').includes('/snap/bin/');
}
