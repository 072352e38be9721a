/** Makes a small offline map package, to see a map without a map gateway: `npm run make-map-package [FOLDER]`. */
import { spawnSync } from 'node:child_process';
import { fileURLToPath } from 'node:url';
import { findRuntime } from './runtime.mjs';

const program = fileURLToPath(new URL('../tests/maps/make-map-package.ts', import.meta.url));
process.exitCode =
  spawnSync(findRuntime(), [program, ...process.argv.slice(2)], { stdio: 'inherit' }).status ?? 1;
