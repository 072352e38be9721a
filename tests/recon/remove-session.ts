/** Deletes session 1 with its originals, and is killed before its n-th change of the disk. */
import { removeWithOriginals } from '../../app/src/ipc/recon/originals-removal.ts';
import { openReconWorkspace } from '../../app/src/ipc/recon/test-recon.ts';
import { killAtChange } from '../kill-at-change.ts';

const [root = '', moment] = process.argv.slice(2);
const { db, context } = await openReconWorkspace(root);
const { dataDir } = context;
killAtChange(Number(moment));
removeWithOriginals({ db, dataDir, actor: 'Ana' }, () => db.deleteReconSession(1, 'Ana'));
process.exit(0);
