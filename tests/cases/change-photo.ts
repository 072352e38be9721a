/**
 * Replaces the red photo of a workspace's first person by a blue one and removes that. From the copy to the evidence
 * folder on it is killed before its n-th change of the disk; it ends by itself once n is too large.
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
