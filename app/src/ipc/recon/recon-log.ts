import { codeOf, messageOf } from '../../shared/errors.ts';
import { createLogger } from '../../utils/rolling-log.ts';

/**
 * All that concerns reconstructions is logged in a file of its own, which the user can be asked for. It outlives the
 * cases, so log the ids of their records, never a title or the name of a file.
 */
export const reconLogFor = (module: string) =>
  createLogger(module, { fileName: 'recon-playback.log', maxBytes: 5 * 1024 ** 2, maxFiles: 5 });

export const reconLogger = reconLogFor('recon-playback');

/** A failure for that log. The system's messages quote the paths of the files. */
export const describeFailure = (error: unknown) => ({
  code: codeOf(error),
  reason: messageOf(error).replace(/'([A-Z]:)?[\\/].*'/i, 'a file'),
});
