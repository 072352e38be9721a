import { readFileSync } from 'node:fs';
import { messageOf } from '../../shared/errors.ts';
import {
  type BrandingOptions,
  resolveStoredBrandingLogo,
  type StoredBrandingLogo,
} from '../../utils/branding/branding-store.ts';
import { builtFile } from '../../utils/build-folder.ts';
import { logFor } from '../../utils/rolling-log.ts';

export interface PdfBrandingLogo {
  readonly source: 'custom' | 'default';
  readonly custom: boolean;
  readonly dataUri: string;
  /** Why the custom logo is not used. */
  readonly reason: string | null;
  readonly metadata: StoredBrandingLogo['metadata'];
}

let builtInLogo: string | undefined;

/** The product's own logo, or '' if its file is missing. Read once. */
export function getExportLogoDataUri(): string {
  try {
    builtInLogo ??= `data:image/svg+xml;base64,${readFileSync(builtFile('assets', 'qel-logo-full.svg'), 'base64')}`;
  } catch (error) {
    logFor('print').warn('The built-in PDF logo could not be read.', { error: messageOf(error) });
    builtInLogo = '';
  }
  return builtInLogo;
}

/** The stored custom logo if it is still valid, else the built-in one. Hashes the file: call it once per document. */
export function resolvePdfBrandingLogo(options?: BrandingOptions): PdfBrandingLogo {
  const stored = resolveStoredBrandingLogo(options);
  return {
    source: stored.ok ? 'custom' : 'default',
    custom: stored.ok,
    dataUri: stored.ok ? stored.dataUri : getExportLogoDataUri(),
    reason: stored.ok ? null : stored.reason || 'custom_invalid',
    metadata: stored.metadata,
  };
}

export const getQelHeaderLogoDataUri = (): string => resolvePdfBrandingLogo().dataUri;
