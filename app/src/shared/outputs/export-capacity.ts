import { QelError } from '../errors.ts';

/** The most originals that one export may check; it bounds the inventories held in memory. */
export const MAX_EXPORT_ORIGINALS = 50_000;

/** The most files in one package, and so in one inventory. */
export const MAX_PACKAGE_ENTRIES = 100_000;
/** The largest manifest or integrity notice that a package may carry. */
export const MAX_MANIFEST_BYTES = 8 * 1024 * 1024;

/** Name the numbers wherever they are known: they tell the user how to divide the export. */
export function exportCapacityError(count?: number, limit = 0): QelError {
  const numbers = count
    ? `: ${count.toLocaleString('en-US')}, of which ${limit.toLocaleString('en-US')} fit`
    : '';
  return new QelError(
    'QEL_EXPORT_CAPACITY',
    `This export has too many items for one package${numbers}. Export it in parts.`,
  );
}
