/** The record of the custom PDF logo, stored beside the logo's file. */
export interface BrandingLogoMetadata {
  /** A bare file name in the branding folder. */
  readonly storedFilename: string;
  readonly sha256: string;
  readonly mimeType: string;
  readonly width: number;
  readonly height: number;
  readonly uploadedAt: string;
}

export interface BrandingDiagnostics {
  /** A readable record exists. */
  readonly stored: boolean;
  readonly valid: boolean;
  /** A reason code or a sentence; null when valid. */
  readonly reason: string | null;
  readonly hashShort: string;
  readonly uploadedAt: string;
  readonly mimeType: string;
  readonly width: number;
  readonly height: number;
}

/** The logo that PDF reports use now. */
export interface BrandingState {
  readonly ok: true;
  readonly custom: boolean;
  /** Empty if not even the default logo is available. */
  readonly logoDataUri: string;
  readonly source: 'custom' | 'default';
  /** Why the default logo is used; null when `custom`. */
  readonly reason: string | null;
  readonly diagnostics: BrandingDiagnostics;
  readonly metadata: BrandingLogoMetadata | null;
}
