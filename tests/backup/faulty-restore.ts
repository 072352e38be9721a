/**
 * `HOME ZIP FAULT N` restores the backup into the workspace of that home, with a fault at the n-th change. Without a
 * backup, the process only starts as the application does after a crash.
 */
import { recoverInterruptedRestore } from '../../app/src/ipc/backup/restore/recovery.ts';
import type { Fault } from './fault-in-any-thread.ts';
import { openRestoreHost, useHome } from './restore-host.ts';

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
  const dataDir = useHome(home);
  arm();
  await recoverInterruptedRestore(dataDir);
}
process.stdout.write(`\n${outcome}`);
process.exit(0);
