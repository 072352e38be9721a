import { QelError } from '../shared/errors.ts';

/** A release or an installer breaks one of the updater's rules. The page shows the message as it is. */
export const updateRefused = (message: string): QelError => new QelError('QEL_UPDATE_REFUSED', message);
