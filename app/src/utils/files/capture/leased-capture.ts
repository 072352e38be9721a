import { throwIfAborted } from '../cancellation.ts';
import { runFileJob } from '../jobs/file-jobs.ts';
import type { FileJobOptions, FileJobResult, FileJobs } from '../jobs/job-types.ts';
import { acquireFileReadLease } from '../read-lease.ts';
import { publishCapturedFiles } from './publish-captured-files.ts';

/** Runs `copyFileAndHash` under a read lease: nothing is published if the source changed after this call began. */
export async function runLeasedFileCapture(
  payload: FileJobs['copyFileAndHash']['payload'],
  options: FileJobOptions = {},
): Promise<FileJobResult<'copyFileAndHash'>> {
  const { signal, publishCapturedFiles: publish = publishCapturedFiles } = options;
  const lease = await acquireFileReadLease([payload.srcPath], {
    ...(signal && { signal }),
    allowHardLinks: true,
    allowNewChangeTime: true, // The job has read such a source again.
  });
  try {
    return await runFileJob('copyFileAndHash', payload, {
      ...options,
      publishCapturedFiles(captures) {
        throwIfAborted(signal, 'The file capture was canceled.');
        lease.assertHeld();
        return publish(captures);
      },
    });
  } finally {
    lease.release();
  }
}
