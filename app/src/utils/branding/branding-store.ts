/**
 * The one custom logo of PDF reports: a file named after its SHA-256, and a record that names the file. The record
 * decides: it is written last and removed first, so an interruption leaves at worst a file that nothing uses.
 */
import { createHash } from 'node:crypto';
import { closeSync, lstatSync, openSync, readSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { codeOf, messageOf, QelError } from '../../shared/errors.ts';
import type { BrandingDiagnostics, BrandingLogoMetadata } from '../../shared/settings/branding.ts';
import { readRecord, readText } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import { readJson, writeFileAtomically } from '../files/durable-json.ts';
import type { PickedPath } from '../files/picked-path.ts';
import { removeFileSync } from '../files/rename-remove.ts';
import { logFor } from '../rolling-log.ts';
import { getSharedDataDir } from '../workspace/shared-data-path.ts';
import { assertDimensions, type InspectedLogo, inspectLogo, MAX_LOGO_BYTES } from './inspect-logo.ts';

const METADATA_FILE = 'pdf-logo.json';

export interface BrandingOptions {
  /** Defaults to the shared data folder. */
  readonly dataDir?: string;
}

export interface ChosenLogo extends InspectedLogo {
  readonly bytes: Buffer;
}

export type StoredBrandingLogo =
  | {
      readonly ok: true;
      readonly reason: null;
      readonly metadata: BrandingLogoMetadata;
      readonly dataUri: string;
    }
  | { readonly ok: false; readonly reason: string; readonly metadata: BrandingLogoMetadata | null };

export const getBrandingDir = ({ dataDir }: BrandingOptions = {}): string =>
  join(dataDir ?? getSharedDataDir(), 'branding');

const pathOf = (name: string, options?: BrandingOptions): string => join(getBrandingDir(options), name);
const hashOf = (bytes: Buffer): string => createHash('sha256').update(bytes).digest('hex');

/** Reads a file that is to become the logo. Throws the rule that it breaks. */
export function readChosenLogo(filePath: PickedPath | undefined): ChosenLogo {
  if (!filePath) throw new QelError('QEL_LOGO_INVALID', 'A logo file path is required.');
  if (!statSync(filePath).isFile())
    throw new QelError('QEL_LOGO_INVALID', 'Logo must be an SVG or PNG file.');
  const bytes = readUpToLimit(filePath);
  return { bytes, ...inspectLogo(bytes, basename(filePath)) };
}

/** Replaces the logo. If a write fails, the previous one stays in force. */
export function saveBrandingLogo(
  { bytes, mimeType, width, height, extension }: ChosenLogo,
  options?: BrandingOptions,
): BrandingLogoMetadata {
  const previous = readMetadata(options);
  const sha256 = hashOf(bytes);
  const storedFilename = `pdf-logo-${sha256.slice(0, 16)}${extension}`;
  const metadata = { storedFilename, sha256, mimeType, width, height, uploadedAt: isoNow() };

  writeFileAtomically(pathOf(storedFilename, options), bytes);
  writeFileAtomically(pathOf(METADATA_FILE, options), `${JSON.stringify(metadata, null, 2)}\n`);
  if (previous && previous.storedFilename !== storedFilename) discardLogoFile(previous, options);
  return metadata;
}

/** Succeeds when nothing is stored. */
export function removeBrandingLogo(options?: BrandingOptions): true {
  const metadata = readMetadata(options);
  try {
    removeFileSync(pathOf(METADATA_FILE, options));
  } catch (cause) {
    throw new QelError('QEL_LOGO_NOT_REMOVED', 'Could not remove custom logo.', { cause });
  }
  if (metadata) discardLogoFile(metadata, options);
  return true;
}

/** Returns null for a missing or unreadable record, and for one that names a file outside the folder. */
export function readMetadata(options?: BrandingOptions): BrandingLogoMetadata | null {
  const stored = readRecord(readJson(pathOf(METADATA_FILE, options)));
  const { storedFilename } = stored;
  if (typeof storedFilename !== 'string' || !/^[^\\/]+$/.test(storedFilename)) return null;
  return {
    storedFilename,
    sha256: readText(stored.sha256),
    mimeType: readText(stored.mimeType),
    width: Number(readText(stored.width)) || 0,
    height: Number(readText(stored.height)) || 0,
    uploadedAt: readText(stored.uploadedAt),
  };
}

/** Reads and hashes the file each time, so that a file changed after upload never reaches a report. Never throws. */
export function resolveStoredBrandingLogo(options?: BrandingOptions): StoredBrandingLogo {
  let metadata: BrandingLogoMetadata | null = null;
  const refuse = (reason: string) => ({ ok: false, reason, metadata }) as const;
  try {
    metadata = readMetadata(options);
    if (!metadata) return refuse('metadata_missing');
    const { storedFilename, sha256, mimeType, width, height } = metadata;
    assertDimensions(metadata);
    if (mimeType !== 'image/png' && mimeType !== 'image/svg+xml') return refuse('metadata_mime_invalid');
    const file = pathOf(storedFilename, options);
    if (!lstatSync(file, { throwIfNoEntry: false })?.isFile()) return refuse('file_missing');
    const bytes = readUpToLimit(file);
    if (bytes.length > MAX_LOGO_BYTES) return refuse('file_too_large');
    if (hashOf(bytes) !== sha256) return refuse('hash_mismatch');
    const found = inspectLogo(bytes, storedFilename);
    if (found.mimeType !== mimeType || found.width !== width || found.height !== height) {
      return refuse('metadata_file_mismatch');
    }
    return {
      ok: true,
      reason: null,
      metadata,
      dataUri: `data:${mimeType};base64,${bytes.toString('base64')}`,
    };
  } catch (error) {
    return refuse(messageOf(error) || 'branding_invalid');
  }
}

export function getBrandingDiagnostics(options?: BrandingOptions): BrandingDiagnostics {
  const { ok, reason, metadata } = resolveStoredBrandingLogo(options);
  return {
    stored: metadata !== null,
    valid: ok,
    reason,
    hashShort: metadata?.sha256.slice(0, 12) ?? '',
    uploadedAt: metadata?.uploadedAt ?? '',
    mimeType: metadata?.mimeType ?? '',
    width: metadata?.width ?? 0,
    height: metadata?.height ?? 0,
  };
}

/** Reads one byte more than a logo may have: enough to refuse a huge file without loading it. */
function readUpToLimit(file: string): Buffer {
  const buffer = Buffer.alloc(MAX_LOGO_BYTES + 1);
  const descriptor = openSync(file, 'r');
  try {
    for (let length = 0; ; ) {
      const count = readSync(descriptor, buffer, length, buffer.length - length, null);
      if (!count) return buffer.subarray(0, length);
      length += count;
    }
  } finally {
    closeSync(descriptor);
  }
}

/** No record names the file any more, so a failure leaves only an unused file. */
function discardLogoFile({ storedFilename }: BrandingLogoMetadata, options?: BrandingOptions): void {
  if (!/^pdf-logo-[0-9a-f]+\.(png|svg)$/.test(storedFilename)) return; // An edited record may name any file.
  try {
    removeFileSync(pathOf(storedFilename, options));
  } catch (error) {
    logFor('settings').warn('An unused logo file could not be removed.', { code: codeOf(error) });
  }
}
