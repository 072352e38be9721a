/**
 * Each kind of intake, and how staging recovery finds its registration after a crash: by the audit row that holds its
 * `verifiedIntake` record (these files can be renamed or replaced later), or by the record with its path.
 */
export const INTAKE_KINDS = {
  'file-intake': 'audit row',
  'digital-evidence-intake': 'audit row',
  'custody-photo-intake': 'audit row',
  'custody-attachment-intake': 'audit row',
  'entity-photo': 'audit row',
  'statement-original': 'path',
  'recon-original': 'path',
  'map-plan': 'path',
  'map-snapshot': 'path',
} as const;

export type IntakeKind = keyof typeof INTAKE_KINDS;
