/** `DATA_DIR PACKAGE N` starts the offline maps and loads a package. The process is killed right before its n-th change. */
import { openOfflineMaps } from '../../app/src/ipc/maps/open-offline-maps.ts';
import { vouchNotNamedByPage } from '../../app/src/utils/files/index.ts';
import type { Fault } from '../backup/fault-in-any-thread.ts';

declare const causeFault: (fault: Fault, change: number) => void;

const [dataDir = '', file = '', change] = process.argv.slice(2);
causeFault('kill', Number(change));
const maps = openOfflineMaps(dataDir);
const before = await maps.status();
const after = await maps.importFile(vouchNotNamedByPage(file));
process.stdout.write(`\n${JSON.stringify({ before, after })}`);
process.exit(0);
