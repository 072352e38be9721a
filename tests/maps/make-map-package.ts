/** `FOLDER` gets a package that shows the world, and the key file with which an unpackaged build accepts it. */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { drawnMap, TEST_KEYS, writeMapPackage } from './map-package.ts';

const folder = resolve(process.argv[2] ?? 'build/maps');
mkdirSync(folder, { recursive: true });
const keys = join(folder, 'keys.json');
writeFileSync(keys, JSON.stringify(TEST_KEYS));
const file = await writeMapPackage(join(folder, 'world.qelmap'), { files: drawnMap() });
process.stdout.write(`${file}\nKESTRUNE_MAP_KEYS=${keys} ./start\n`);
