/** Imports two videos, and is killed before its n-th change of the disk. */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { openReconWorkspace } from '../../app/src/ipc/recon/test-recon.ts';
import { killAtChange } from '../kill-at-change.ts';

const [root = '', moment] = process.argv.slice(2);
const { ask, choose } = await openReconWorkspace(root);
for (const name of ['hall.mp4', 'yard.mp4']) choose(name, readFileSync(join(root, 'data/plain.mp4')));
killAtChange(Number(moment));
await ask('clipAdd');
process.exit(0);
