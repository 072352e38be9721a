/** Exports a case as a ZIP and as a folder, and is killed when it reports its n-th step. */
import { openPackageWorkspace } from '../../app/src/ipc/packages/full-export/test-package.ts';
import { die } from '../kill-at-change.ts';

const [root = '', moment] = process.argv.slice(2);
const { addFile, hooks, steps, save } = openPackageWorkspace({ after() {} }, root);
addFile('a.txt');
hooks.onStep = () => steps.length === Number(moment) && die();
for (const compress of [true, false]) await save({ compress, includeReport: false, includeTimeline: false });
process.exit(0);
