import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

const folder = dirname(fileURLToPath(import.meta.url));

/** A file of the build: `builtFile('page-bridge.js')`, `builtFile('renderer', 'index.html')`. */
export const builtFile = (...names: string[]): string => join(folder, ...names);
