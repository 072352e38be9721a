export const MIN_EXPORT_PACKAGE_PASSWORD_LENGTH = 12;
export const MAX_EXPORT_PACKAGE_PASSWORD_LENGTH = 128;

export interface PackagePassword {
  readonly enabled: boolean;
  /** Exactly as typed; '' when not enabled. */
  readonly password: string;
}

/** Archive tools disagree on how to encode other characters, so only printable ASCII opens everywhere. */
export function validateExportPackagePassword(value: unknown): PackagePassword {
  if (value == null || value === '') return { enabled: false, password: '' };
  const refusal = (rule: string) => new Error(`Export package password must ${rule}.`);
  if (typeof value !== 'string') throw refusal('be text');
  const { length } = [...value];
  if (length < MIN_EXPORT_PACKAGE_PASSWORD_LENGTH) {
    throw refusal(`contain at least ${MIN_EXPORT_PACKAGE_PASSWORD_LENGTH} characters`);
  }
  if (length > MAX_EXPORT_PACKAGE_PASSWORD_LENGTH) {
    throw refusal(`contain no more than ${MAX_EXPORT_PACKAGE_PASSWORD_LENGTH} characters`);
  }
  if (/[^ -~]/.test(value)) throw refusal('use printable ASCII characters for archive-tool compatibility');
  return { enabled: true, password: value };
}
