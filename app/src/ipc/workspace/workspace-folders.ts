import { join } from 'node:path';
import { targetPathKey } from '../../utils/files/index.ts';

/** The files of a workspace, under these names in its data folder, its safety snapshots and its backups. */
export const CASE_DB = 'qel.sqlite';
export const AUTH_DB = 'qel-auth.sqlite';
/** Exists only while the case database is encrypted. */
export const SECURITY_CONFIG = 'qel-db-security.json';
/** Exists after a restore, until an administrator has confirmed what it tells. */
export const RESTORE_NOTES = 'qel-restore-notes.json';
/** Names the database that has taken a missing one's place: see `recovery/replaced-database.ts`. */
export const REPLACEMENT = 'qel-db-replacement.json';

export type JournalKind = 'evidence-import' | 'evidence-remove' | 'evidence-rename' | 'recon-remove';

/** Holds the journals of one kind of change to originals. */
export const journalFolder = (dataDir: string, kind: JournalKind): string =>
  join(dataDir, `.${kind}-journal`);

export interface WorkspaceRoots {
  /** The shared data folder. */
  readonly dataDir: string;
  /** The configured evidence root. Read it before a restore begins: afterwards the settings can't be read. */
  readonly evidenceRoot: string;
}

/** A folder of the workspace, in place and in a restore's safety snapshot. */
export interface WorkspaceFolder {
  readonly path: string;
  /** Names it when it can't be replaced. */
  readonly label: string;
  /** Its name in the safety snapshot. */
  readonly safetyName: string;
  /** Names the copying of its files into the snapshot and back. */
  readonly safetyLabel: string;
  /** Names it in a reset. */
  readonly resetLabel: string;
}

/** The managed folders below the data folder, by name. */
const DATA_FOLDERS = {
  exports: ['Export directory', 'Export safety snapshot', 'exports workspace'],
  'recon-assets': [
    'Timeline Reconstruction assets',
    'Timeline Reconstruction asset safety snapshot',
    'Timeline Reconstruction managed assets',
  ],
  statements: ['Statement artifacts', 'Statement artifact safety snapshot', 'managed Statement artifacts'],
  'map-snapshots': [
    'Incident Map snapshots',
    'Incident Map snapshot safety copy',
    'retained Incident Map snapshots',
  ],
  'map-plans': ['Building-plan sources', 'Building-plan source safety copy', 'managed building-plan sources'],
  // The ids begin anew: a pending journal would ask for a review of another item.
  '.evidence-import-journal': [
    'Evidence import journals',
    'Evidence import journal safety copy',
    'evidence import journals',
  ],
  '.evidence-remove-journal': [
    'Evidence removal journals',
    'Evidence removal journal safety copy',
    'evidence removal journals',
  ],
  '.evidence-rename-journal': [
    'Evidence rename journals',
    'Evidence rename journal safety copy',
    'evidence rename journals',
  ],
  '.recon-remove-journal': [
    'Reconstruction removal journals',
    'Reconstruction removal journal safety copy',
    'reconstruction removal journals',
  ],
} as const;

export const MANAGED_DATA_FOLDERS = Object.keys(DATA_FOLDERS) as readonly (keyof typeof DATA_FOLDERS)[];

/** Every folder whose files belong to the cases. A restore replaces them in this order, and a reset removes them. */
export function listWorkspaceFolders({ dataDir, evidenceRoot }: WorkspaceRoots): readonly WorkspaceFolder[] {
  const defaultRoot = join(dataDir, 'evidence');
  const evidence: WorkspaceFolder = {
    path: evidenceRoot,
    label: 'Evidence directory',
    safetyName: 'evidence',
    safetyLabel: 'Evidence safety snapshot',
    resetLabel: 'managed evidence root',
  };
  const defaultEvidence: WorkspaceFolder = {
    path: defaultRoot,
    label: 'Default evidence directory',
    safetyName: 'evidence_default',
    safetyLabel: 'Default evidence safety snapshot',
    resetLabel: 'default evidence root',
  };
  return [
    evidence,
    ...(targetPathKey(evidenceRoot) === targetPathKey(defaultRoot) ? [] : [defaultEvidence]),
    ...MANAGED_DATA_FOLDERS.map((name) => {
      const [label, safetyLabel, resetLabel] = DATA_FOLDERS[name];
      return { path: join(dataDir, name), label, safetyName: name, safetyLabel, resetLabel };
    }),
  ];
}
