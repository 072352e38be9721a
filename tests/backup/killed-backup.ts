/** `ROOT N` backs up the workspace in `ROOT/tmp` to `ROOT/backup.zip`, and is killed right before its n-th change. */
import { join } from 'node:path';
import { killAtChange } from '../kill-at-change.ts';
import { openRestoreHost } from './restore-host.ts';

const [root = '', moment] = process.argv.slice(2);
const host = await openRestoreHost(join(root, 'tmp'));
host.choose(join(root, 'backup.zip'));
killAtChange(Number(moment));
await host.ask('db:backup');
process.exit(0);
