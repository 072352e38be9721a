import { QelError } from '../../../shared/errors.ts';

/** The code of a log that can't be used as it is. The message says why, for the user. */
export const LOG_REFUSED = 'RECON_LOG_REFUSED';

export const logRefused = (message: string): QelError => new QelError(LOG_REFUSED, message);
