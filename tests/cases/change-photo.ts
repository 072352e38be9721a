/**
 * Replaces the red photo of a workspace's first person by a blue one, then removes the blue one. The process is killed
 * before its n-th disk write, counted from the copy into the evidence folder; with a larger n it finishes.
 */
import { join } from 'node:path';
import { openQelDb } from '../../app/src/db/qel-db.ts';
import {
  intakeEntityPhoto,
  type PhotoRequest,
  removeEntityPhoto,
} from '../../app/src/ipc/cases/entity-photo-intake.ts';
import { killAtChange } from '../kill-at-change.ts';
import { BLUE } from './photos.ts';

const [dataDir = '', moment] = process.argv.slice(2);
const request: PhotoRequest = {
  db: openQelDb({ dbPath: join(dataDir, 'qel.sqlite') }),
  owner: { caseId: 1, entityType: 'person', entityKey: 1 },
  evidenceRoot: join(dataDir, 'evidence'),
  dataDir,
  operation: {
    signal: new AbortController().signal,
    reportProgress({ currentStep }) {
      if (currentStep === 'Saving verified original') killAtChange(Number(moment));
    },
  },
  assertCurrent: () => 'Ana',
  revalidate: async () => {},
};

await intakeEntityPhoto(request, BLUE, 'blue.png');
await removeEntityPhoto(request);
process.exit(0);
