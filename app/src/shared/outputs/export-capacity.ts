import { QelError } from '../errors.ts';

/** The most originals that one export may check; it bounds the inventories held in memory. */
export const MAX_EXPORT_ORIGINALS = 50_000;

export const exportCapacityError = (): QelError =>
  new QelError('QEL_EXPORT_CAPACITY', 'This export has too many items for one package. Export it in parts.');
