import { join } from 'node:path';
import { assertFileIdentity } from '../capture/file-identity.ts';
import { flagsOf, markFailure } from '../failure-flags.ts';
import { runFileJob } from '../jobs/file-jobs.ts';
import type { FileJobOptions } from '../jobs/job-types.ts';
import { getIntegrityStaging } from '../staging/integrity-staging.ts';
import type { IntegrityStagingOperation } from '../staging/staging-types.ts';
import { captureIntakeOriginal, type IntakeOriginalCapture, type IntakeRequest } from './intake-original.ts';
import type { IntakeStep, ReceivedBytes } from './intake-types.ts';

/** Room for the files that `inspect` writes. */
const INSPECTION_BYTES = 16 * 1024 * 1024;

/** Writes bytes from the page to a private file, lets the caller inspect it, and captures it like a selected file. */
export async function captureReceivedOriginal(
  { bytes, extension, inspect }: ReceivedBytes,
  request: Omit<IntakeRequest, 'sourcePath'> & Required<Pick<IntakeRequest, 'revalidate'>>,
  beginStep: (step: IntakeStep) => FileJobOptions['onProgress'],
): Promise<IntakeOriginalCapture> {
  const { staging = getIntegrityStaging(), signal, operationId, revalidate } = request;
  const operation = await staging.begin({ estimatedBytes: 2 * bytes.length + INSPECTION_BYTES, signal });
  const sourcePath = join(operation.directory, `original${extension}`);
  let isOwnedByCapture = false;
  try {
    await revalidate();
    const options = {
      broadcast: false,
      signal,
      operationId,
      onProgress: beginStep('Checking uploaded original'),
    };
    const received = await runFileJob('captureReceivedBytes', { bytes, destPath: sourcePath }, options);
    await revalidate();
    await inspect?.(sourcePath, operation.directory);
    await revalidate();
    const onProgress = beginStep('Capturing original');
    assertFileIdentity(received.preparedIdentity); // The inspected bytes must be the ones that are copied.
    // The capture journals into the same staging folder, and from then on removes or retains all of it.
    const begin = async () => {
      isOwnedByCapture = true;
      return operation;
    };
    return await captureIntakeOriginal({ ...request, sourcePath, onProgress, staging: { begin } });
  } catch (error) {
    if (isOwnedByCapture || (await removeStaging(operation, error))) throw error;
    throw markFailure(error, { cleanupIncomplete: true });
  }
}

/** Returns whether the folder is gone; if not, staging recovery removes it. */
async function removeStaging(operation: IntegrityStagingOperation, failure: unknown): Promise<boolean> {
  const { cleanupIncomplete, workerDrainIncomplete } = flagsOf(failure);
  if (cleanupIncomplete || workerDrainIncomplete) {
    operation.retain();
    return false;
  }
  return operation.cleanup().then(
    () => true,
    () => false,
  );
}
