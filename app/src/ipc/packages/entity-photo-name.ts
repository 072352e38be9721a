import { createHash } from 'node:crypto';
import { safeName, withoutTrailingDots } from '../../shared/safe-name.ts';

export interface EntityPhotoName {
  /** The photo's position in its group, from 0. */
  readonly index: number;
  readonly label: string;
  readonly extension: string;
}

const MAX_NAME_BYTES = 120;
const MAX_EXTENSION_LENGTH = 12;

/** "01_Ana_Lopez.jpg". The position keeps the names of one group apart. */
export function entityPhotoExportName({ index, label, extension }: EntityPhotoName): string {
  const prefix = `${String(index + 1).padStart(2, '0')}_`;
  const suffix = `.${extension.replace(/[^A-Za-z0-9]/g, '').slice(0, MAX_EXTENSION_LENGTH) || 'jpg'}`;
  const stem = label.trim() ? safeName(label) : `photo_${index + 1}`;
  const budget = MAX_NAME_BYTES - prefix.length - suffix.length;
  if (Buffer.byteLength(stem) <= budget) return prefix + stem + suffix;

  const mark = `_${createHash('sha256').update(stem).digest('hex').slice(0, 8)}`;
  // `encodeInto` stops before a character that doesn't fit whole.
  const { read } = new TextEncoder().encodeInto(stem, new Uint8Array(budget - mark.length));
  return prefix + withoutTrailingDots(stem.slice(0, read)) + mark + suffix;
}
