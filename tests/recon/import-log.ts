/** Imports and parses a log, and is killed before its n-th change of the disk. */
import { openReconWorkspace } from '../../app/src/ipc/recon/test-recon.ts';
import { killAtChange } from '../kill-at-change.ts';

const [root = '', moment] = process.argv.slice(2);
const { ask, choose } = await openReconWorkspace(root);
choose('doors.csv', 'Time,Door\n2024-01-15 14:30,Lobby\n');
killAtChange(Number(moment));
const { sourceId } = await ask('sourceAdd', { category: 'access' });
await ask('parseSource', { sourceId });
process.exit(0);
