/**
 * `HOME ZIP FAULT N` restores the backup into the workspace of that home, with a fault at the n-th change. Without a
 * backup, the process only starts as the application does after a crash.
 */
import { recoverInterruptedRestore } from '../../app/src/ipc/backup/restore/recovery.ts';
import { getSharedDataDir } from '../../app/src/utils/workspace/shared-data-path.ts';
import type { Fault } from './fault-in-any-thread.ts';
import { openRestoreHost } from './restore-host.ts';

declare const causeFault: (fault: Fault, change: number) => void;

const [home = '', zipPath = '', fault, change] = process.argv.slice(2);
const arm = () => causeFault(fault as Fault, Number(change));
let outcome = 'recovered';
if (zipPath) {
  const host = await openRestoreHost(home);
  host.choose(zipPath);
  arm();
  outcome = await host.ask('db:restore', { restoreAuthDb: true }).then(
    () => 'restored',
    (error: Error) => `refused: ${error.message}`,
  );
  await host.close();
} else {
  process.env.XDG_CONFIG_HOME = home;
  arm();
  await recoverInterruptedRestore(getSharedDataDir());
}
process.stdout.write(`\n${outcome}`);
process.exit(0);
