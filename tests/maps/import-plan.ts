/** Imports a building plan, and is killed before its n-th change of the disk. */
import { openMapWorkspace } from '../../app/src/ipc/maps/test-map-workspace.ts';
import { killAtChange } from '../kill-at-change.ts';

const [root = '', moment] = process.argv.slice(2);
const workspace = openMapWorkspace(root);
killAtChange(Number(moment));
await workspace.importPlan();
process.exit(0);
