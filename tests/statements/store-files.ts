/** Attaches, finalizes and signs a statement, and is killed before its n-th change of the disk. */
import { openStatementWorkspace } from '../../app/src/ipc/statements/test-workspace.ts';
import { killAtChange } from '../kill-at-change.ts';

const [root = '', moment] = process.argv.slice(2);
const workspace = openStatementWorkspace(root);
killAtChange(Number(moment));
await workspace.attachSigned(await workspace.finalize(await workspace.attachOriginal()));
process.exit(0);
