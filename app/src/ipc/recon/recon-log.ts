import { createLogger } from '../../utils/rolling-log.ts';

/** All that concerns reconstructions is logged in a file of its own, which the user can be asked for. */
export const reconLogFor = (module: string) =>
  createLogger(module, { fileName: 'recon-playback.log', maxBytes: 5 * 1024 ** 2, maxFiles: 5 });

export const reconLogger = reconLogFor('recon-playback');
