/** Renames or removes item 1 of a workspace, and is killed before its n-th change of the disk. */
import { openEvidenceWorkspace } from '../../app/src/ipc/evidence/test-workspace.ts';
import { killAtChange } from '../kill-at-change.ts';

const [dataDir, verb = '', moment] = process.argv.slice(2);
const { ask } = openEvidenceWorkspace(dataDir);
killAtChange(Number(moment));
ask(verb, { newName: 'b' });
process.exit(0);
