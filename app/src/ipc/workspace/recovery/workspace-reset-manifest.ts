import { join, normalize } from 'node:path';
import { APP_DATA_FOLDER_NAME } from '../../../shared/app-meta.ts';
import { appLocalPaths } from '../../../utils/app-local-paths.ts';
import { targetPathKey } from '../../../utils/files/index.ts';
import { getCaseDbSecurityFilePath, getCaseDbSecurityIntentPath } from '../encryption/case-db-security.ts';

/** A file or folder that a reset removes if it exists. */
export interface WorkspaceResetEntry {
  readonly kind: 'file' | 'dir';
  /** Names it in logs and errors. */
  readonly label: string;
  readonly targetPath: string;
}

export interface WorkspaceResetManifest {
  readonly dataDir: string;
  readonly entries: readonly WorkspaceResetEntry[];
}

interface Workspace {
  readonly dataDir: string;
  readonly dbPath: string;
  readonly configuredEvidenceRoot: string;
  readonly defaultEvidenceRoot: string;
  readonly exportsDir: string;
}

/** All that belongs to the cases of a workspace. The accounts and the safety snapshots stay. */
export function buildWorkspaceResetManifest(workspace: Workspace): WorkspaceResetManifest {
  const { dataDir, dbPath, configuredEvidenceRoot, defaultEvidenceRoot, exportsDir } = workspace;
  const inData = (name: string) => join(dataDir, name);
  const file = (label: string, targetPath: string) => ({ kind: 'file', label, targetPath }) as const;
  const dir = (label: string, targetPath: string) => ({ kind: 'dir', label, targetPath }) as const;
  const deviceUnlock = (where: string, folder: string) => [
    file(`${where}database device unlock config`, join(folder, 'qel-db-device-unlock.json')),
    file(`${where}database device unlock secret`, join(folder, 'qel-db-device-unlock.bin')),
  ];
  const { APPDATA: roaming } = process.env;

  const listed: readonly WorkspaceResetEntry[] = [
    file('case database', dbPath),
    file('case database WAL', `${dbPath}-wal`),
    file('case database SHM', `${dbPath}-shm`),
    file('case database security metadata', getCaseDbSecurityFilePath(dataDir)),
    file('case database security recovery intent', getCaseDbSecurityIntentPath(dataDir)),
    ...deviceUnlock('', appLocalPaths().secureState),
    ...deviceUnlock('legacy ', dataDir),
    ...(roaming
      ? deviceUnlock('obsolete roaming ', join(roaming, APP_DATA_FOLDER_NAME, 'secure-state'))
      : []),
    dir('managed evidence root', configuredEvidenceRoot),
    dir('default evidence root', defaultEvidenceRoot),
    dir('exports workspace', exportsDir),
    dir('Timeline Reconstruction managed assets', inData('recon-assets')),
    dir('managed Statement artifacts', inData('statements')),
    dir('retained Incident Map snapshots', inData('map-snapshots')),
    dir('managed building-plan sources', inData('map-plans')),
  ];
  // A blank path would normalise to ".", the working folder.
  const entries = listed
    .filter(({ targetPath }) => targetPath.trim())
    .map((entry) => ({ ...entry, targetPath: normalize(entry.targetPath.trim()) }));
  // The two evidence roots are often the same folder, on Windows perhaps in another letter case.
  const paths = entries.map(({ targetPath }) => targetPathKey(targetPath));
  return { dataDir, entries: entries.filter((_, index) => paths.indexOf(paths[index] ?? '') === index) };
}
