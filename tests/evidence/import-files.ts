/** Imports two files into the first case of a workspace, and is killed before the second one's n-th change of the disk. */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { openQelDb } from '../../app/src/db/qel-db.ts';
import { vouchNotNamedByPage } from '../../app/src/utils/files/index.ts';
import { killAtChange } from '../kill-at-change.ts';
import { importServiceOf } from './import-service.ts';

const [dataDir = '', moment] = process.argv.slice(2);
const db = openQelDb({ dbPath: join(dataDir, 'qel.sqlite') });
const noPrompt = () => assert.fail('Nothing is to be asked.');
const prompts = {
  showBlockedFiles: noPrompt,
  askAboutDuplicateNames: noPrompt,
  askAboutSameContent: noPrompt,
};
let isArmed = false;
const filePaths = ['a', 'b'].map((name) => vouchNotNamedByPage(join(dataDir, name)));
await importServiceOf(db, dataDir, prompts).importEvidenceFiles(db, 1, {
  filePaths,
  reportProgress({ fileIndex }) {
    if (fileIndex === 2 && !isArmed) killAtChange(Number(moment));
    isArmed = fileIndex === 2;
  },
});
process.exit(0);
