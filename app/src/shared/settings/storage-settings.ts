import { readRecord, readText } from '../values/read.ts';

/** Where evidence is kept and which files come in. */
export interface StorageSettings {
  readonly evidenceRoot: string;
  readonly useCustomEvidenceRoot: boolean;
  /** As the user writes it: "25 GB", "Unlimited". */
  readonly maxFileSize: string;
  readonly checksumAlgo: 'SHA-256';
  readonly includeManifest: boolean;
  readonly autoArchive: boolean;
}

export const DEFAULT_STORAGE_SETTINGS: StorageSettings = {
  evidenceRoot: '',
  useCustomEvidenceRoot: false,
  maxFileSize: '25 GB',
  checksumAlgo: 'SHA-256',
  includeManifest: true,
  autoArchive: false,
};

/** Former defaults. A workspace that never chose a folder of its own may still have one stored. */
export const LEGACY_DEFAULT_EVIDENCE_ROOTS = [
  'C:\\QEL\\Evidence',
  'D:\\QEL\\Evidence',
  'C:\\ProgramData\\Ostvel\\qel-data\\evidence',
] as const;

/** Everything but the evidence root, which only the host can judge. */
export function normalizeStorageRules(
  stored: unknown,
): Omit<StorageSettings, 'evidenceRoot' | 'useCustomEvidenceRoot'> {
  const given = readRecord(stored);
  return {
    maxFileSize: sizeTextOf(given),
    checksumAlgo: 'SHA-256',
    includeManifest: given.includeManifest !== false && given.autoManifest !== false,
    autoArchive: Boolean(given.autoArchive),
  };
}

const UNITS = ['B', 'KB', 'MB', 'GB', 'TB'];
const DEFAULT_MAX_FILE_BYTES = 25 * 1024 ** 3;

/** The size limit in bytes; infinity for none, and 25 GB for a text that can't be read. */
export function parseMaxFileSizeToBytes(size: unknown): number {
  const text = readText(size).toUpperCase();
  if (text === 'UNLIMITED') return Number.POSITIVE_INFINITY;
  const [, amount, unit = 'B'] = /^(\d+(?:\.\d+)?)\s*([KMGT]?B)?$/.exec(text) ?? [];
  return amount ? Math.round(Number(amount) * 1024 ** UNITS.indexOf(unit)) : DEFAULT_MAX_FILE_BYTES;
}

function sizeTextOf({ maxFileSize, maxFileSizeMb }: Readonly<Record<string, unknown>>): string {
  if (maxFileSize === undefined) return DEFAULT_STORAGE_SETTINGS.maxFileSize;
  // The legacy member counts megabytes; read as a bare number it would mean bytes.
  const older = readText(maxFileSizeMb).replace(/^[\d.]+$/, '$& MB');
  return readText(maxFileSize) || older || DEFAULT_STORAGE_SETTINGS.maxFileSize;
}
