import { safeName } from '../../shared/safe-name.ts';
import { fitNameBytes } from '../outputs/entries/package-names.ts';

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
  return prefix + fitNameBytes(stem, MAX_NAME_BYTES - prefix.length - suffix.length) + suffix;
}
