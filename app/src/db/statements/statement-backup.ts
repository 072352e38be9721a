/** Keeps a backup or a restore from producing a workspace whose statements name a missing or different file. */
import { lstatSync } from 'node:fs';
import { resolve } from 'node:path';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import { isSha256 } from '../../shared/values/hash.ts';
import { readId } from '../../shared/values/read.ts';
import { validateCanonicalManagedPath } from '../../utils/storage/managed-storage.ts';
import type { StatementRow } from './statement-rows.ts';

interface HashedFile {
  /** Relative to the data folder, with "/". */
  readonly path: string;
  readonly sha256: string;
  readonly sizeBytes: number;
}

export interface StatementBackupArtifact extends HashedFile {
  /** Begins every message about the file: "Statement 12 signed copy". */
  readonly label: string;
  readonly caseNo: string | null;
}

/** The prefix of each file's three columns, and when a revision must have that file. */
const KINDS: Readonly<Record<string, (row: StatementRow) => boolean>> = {
  original: (row) => row.source_kind === 'attached',
  pdf: (row) => row.status === 'finalized' || Boolean(row.finalized_at),
  signed_copy: (row) => row.signature_status === 'signed_wet',
};

const FILE_COLUMNS = Object.keys(KINDS).map(
  (kind) => `${kind}_relative_path, ${kind}_size_bytes, ${kind}_sha256`,
);

/** Revisions share an original, so one file can be listed under several labels. */
export function listStatementBackupArtifacts(
  db: Database,
  { failureContext = 'backup was not created' } = {},
): StatementBackupArtifact[] {
  const rows = db.prepare<[], StatementRow>(`
    SELECT statements.id, case_id, case_no, statements.status, source_kind, finalized_at, signature_status, ${FILE_COLUMNS}
    FROM case_statements AS statements LEFT JOIN cases ON cases.id = case_id ORDER BY statements.id`);
  return rows.all().flatMap((row) =>
    Object.entries(KINDS).flatMap(([kind, isRequired]) => {
      const path = String(row[`${kind}_relative_path`] ?? '').replaceAll('\\', '/');
      const sha256 = String(row[`${kind}_sha256`] ?? '').toLowerCase();
      const sizeBytes = row[`${kind}_size_bytes`];
      if (!isRequired(row) && !path && !sha256 && sizeBytes === null) return [];
      const label = `Statement ${row.id} ${kind.replace('_', ' ')}`;
      if (!isPathOfCase(path, readId(row.case_id))) {
        throw new Error(`${label} has an invalid managed artifact path; ${failureContext}.`);
      }
      if (
        !isSha256(sha256) ||
        typeof sizeBytes !== 'number' ||
        !Number.isSafeInteger(sizeBytes) ||
        sizeBytes < 0
      ) {
        throw new Error(`${label} has an invalid integrity baseline; ${failureContext}.`);
      }
      return [{ path, sha256, sizeBytes, label, caseNo: row.case_no as string | null }];
    }),
  );
}

const isPathOfCase = (path: string, caseId: number): boolean =>
  caseId > 0 &&
  path.startsWith(`statements/case-${caseId}/`) &&
  !path.includes(':') &&
  !path.includes('\0') &&
  path.split('/').every((segment) => !['', '.', '..'].includes(segment));

/** Returns the files that the inventory lacks or has otherwise. An entry without a hash is compared by its size alone. */
export function findLostStatementFiles(
  artifacts: readonly StatementBackupArtifact[],
  inventory: readonly (Omit<HashedFile, 'sha256'> & { readonly sha256: string | null })[],
): StatementBackupArtifact[] {
  const keyOf = (path: string) => path.replaceAll('\\', '/').toLowerCase();
  const staged = new Map(inventory.map((entry) => [keyOf(entry.path), entry]));
  return artifacts.filter(({ path, sha256, sizeBytes }) => {
    const entry = staged.get(keyOf(path));
    return entry?.sizeBytes !== sizeBytes || (entry.sha256 ?? sha256).toLowerCase() !== sha256;
  });
}

/** `backupRoot` stands for the data folder of the database that is being restored. Each file is hashed once. */
export async function verifyStatementRestoreArtifacts(
  db: Database,
  backupRoot: string,
  { hashFile }: { readonly hashFile: (path: string) => Promise<string> },
): Promise<{ readonly artifactCount: number }> {
  const failureContext = 'restore was stopped before changing live data';
  const artifacts = listStatementBackupArtifacts(db, { failureContext });
  const verified = new Set<string>();
  for (const { path, sha256, sizeBytes, label } of artifacts) {
    const key = `${sha256}:${sizeBytes}:${path}`;
    if (verified.has(key)) continue;
    const file = resolve(backupRoot, path);
    if (!validateCanonicalManagedPath(backupRoot, file).ok) {
      throw new Error(`${label} has an unsafe restore path. No live data was changed.`);
    }
    const changed = (options?: ErrorOptions) =>
      new Error(`${label} is missing or changed in the restore archive. No live data was changed.`, options);
    const stats = lstatSync(file, { throwIfNoEntry: false });
    if (!stats?.isFile() || stats.size !== sizeBytes) throw changed();
    const hash = await hashFile(file).catch((cause: unknown) => Promise.reject(changed({ cause })));
    if (hash.toLowerCase() !== sha256) throw changed();
    verified.add(key);
  }
  return { artifactCount: artifacts.length };
}
