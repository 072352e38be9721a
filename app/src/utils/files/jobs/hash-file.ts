import { statSync } from 'node:fs';
import { hashOpened } from '../capture/hash-opened.ts';
import type { JobWork } from './worker-job.ts';

export const hashFile: JobWork<'hashFile'> = async ({ filePath }, { throwIfCancelled, trackProgress }) => {
  const tracker = trackProgress(statSync(filePath).size);
  const onChunk = (bytes: number) => tracker.add(bytes);
  const { hash, sizeBytes, identity } = await hashOpened(filePath, { throwIfCancelled, onChunk });
  tracker.finish();
  return { hash, sizeBytes, stamp: identity.stamp };
};
