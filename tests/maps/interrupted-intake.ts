/** Does one piece of work on a map workspace, and is killed before its n-th change of the disk. */
import { openMapWorkspace } from '../../app/src/ipc/maps/test-map-workspace.ts';
import { killAtChange } from '../kill-at-change.ts';

export type MapWork = 'importPlan' | 'lockMap';

export async function interruptWork(work: MapWork): Promise<void> {
  const [root = '', moment] = process.argv.slice(2);
  const workspace = openMapWorkspace(root);
  killAtChange(Number(moment));
  await workspace[work]();
  process.exit(0);
}
