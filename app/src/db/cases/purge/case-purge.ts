/**
 * Removes an archived case with its files and records.
 *
 *   Phase                                               After a crash here, the next open …
 *   1. check the case, list its files                   finds everything as it was
 *   2. write the journal, give the files hidden names   gives the files their names back
 *   3. delete the records, in one transaction           does the same; after the commit, deletes the files
 *   4. delete the files, then the journal               deletes the files that are left
 */
import { dirname, join } from 'node:path';
import { describeLeftFile, type LeftFile } from '../../../shared/cases/left-file.ts';
import { messageOf, QelError } from '../../../shared/errors.ts';
import { LEGAL_HOLD } from '../../../shared/evidence/flags.ts';
import { countOf, listNames } from '../../../shared/text.ts';
import { readRecord, readText } from '../../../shared/values/read.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { isInside, type ProvenPackages, targetPathKey } from '../../../utils/files/index.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import { findEvidenceRoots } from '../../../utils/storage/managed-directories.ts';
import {
  buildCaseEntityPhotoDirectory,
  buildManagedCaseDirectory,
  buildManagedMapPlanCaseDirectory,
  buildManagedMapSnapshotCaseDirectory,
  buildManagedReconCaseDirectory,
  buildManagedStatementCaseDirectory,
  getPhysicalEvidenceDir,
} from '../../../utils/storage/managed-layout.ts';
import { findManagedCaseIdentityCollision } from '../../../utils/storage/managed-names.ts';
import { evidenceLabel } from '../../evidence/evidence-lookups.ts';
import { IS_ON_LEGAL_HOLD } from '../../evidence/legal-hold.ts';
import { EARLIER_CASE_FOLDERS, keepGivenNumbers } from '../../given-numbers.ts';
import { readJsonList } from '../../json-columns.ts';
import type { Settings } from '../../settings/settings.ts';
import type { CaseUnit } from '../../unit-of-work.ts';
import type { AuditLogEntry } from '../../workstream/audit-log.ts';
import type { createEndedWork } from '../../workstream/ended-work.ts';
import type { CaseRow } from '../case-statements.ts';
import type { CasePurgeResult } from '../retention-sweep.ts';
import { createArtifactReferenceIndex } from './artifact-references.ts';
import { commitCasePurgeWithArtifacts } from './commit-purge.ts';
import { purgeJournalFolder } from './purge-journal.ts';
import {
  boundedPreservedArtifacts,
  buildCasePurgeArtifactManifest,
  type CaseArtifacts,
} from './purge-manifest.ts';
import { createPurgeRecords } from './purge-records.ts';

const log = logFor('db');

export interface CasePurge {
  /** Refuses for a case that is not archived, and for one that is on hold or has a file on Legal Hold. */
  assertCasePurgeable(caseId: number): void;
  /**
   * Permanently removes an archived case with its files and records. Run it in a maintenance job: it is slow and
   * needs the workspace alone.
   */
  purgeCase(caseId: number, actor: string, options?: PurgeOptions): CasePurgeResult;
  /** Shrinks the database file. It rewrites the whole database, so call it once after all purges. */
  reclaimPurgedSpace(caseId: number | null): void;
}

export interface PurgeOptions {
  /** Whether nobody has asked for this purge. */
  readonly automatic?: boolean;
  /** Of the case's packages outside the workspace, only these are deleted. */
  readonly provenPackages?: ProvenPackages | undefined;
  /** At their next sign-in, these users are told of every file that the purge leaves. */
  readonly administrators?: readonly string[] | undefined;
}

interface Needs extends Pick<Settings, 'getSetting'> {
  readonly keepLeftFiles: ReturnType<typeof createEndedWork>['keepLeftFiles'];
  readonly purgeCasePlaybackCache: (caseId: number) => void;
}

type PurgedCase = Pick<CaseRow, 'id' | 'title' | 'vehicles_json'> & { readonly case_no: string };

export function createCasePurge(
  unit: CaseUnit,
  { getSetting, keepLeftFiles, purgeCasePlaybackCache }: Needs,
): CasePurge {
  const { db, addLog, assertCaseArchiveStateConsistent, runPurgeTransaction } = unit;
  const { deleteCaseRecords } = createPurgeRecords(unit);
  const caseNumbers = db.prepare<[], Pick<PurgedCase, 'id' | 'case_no'>>(
    'SELECT id, case_no FROM cases WHERE case_no IS NOT NULL',
  );
  const earlierFolders = db.prepare<[], Pick<PurgedCase, 'id' | 'case_no'>>(EARLIER_CASE_FOLDERS);
  const caseToPurge = db.prepare<[id: number], PurgedCase>(
    "SELECT id, coalesce(case_no, '') AS case_no, title, vehicles_json FROM cases WHERE id = ?",
  );
  const evidenceRows = db.prepare<[caseId: number], CaseArtifacts['evidenceRows'][number]>(
    'SELECT id, path, image_path, attachment_path FROM evidence WHERE case_id = ?',
  );
  const packages = db.prepare<[caseId: number], CaseArtifacts['packages'][number]>(
    "SELECT file_path, size_bytes, actor FROM packages WHERE case_id = ? AND trim(file_path) <> ''",
  );
  const filesOnLegalHold = db.prepare<[caseId: number], Parameters<typeof evidenceLabel>[0]>(
    `SELECT id, stored_name, original_name FROM evidence WHERE case_id = ? AND ${IS_ON_LEGAL_HOLD} ORDER BY id`,
  );
  const photoPaths = ['case_people', 'case_assets', 'case_alarms'].map((table) =>
    db
      .prepare<[caseId: number], string>(
        `SELECT photo_original_path FROM ${table} WHERE case_id = ? AND photo_original_path IS NOT NULL`,
      )
      .pluck(),
  );

  function assertCasePurgeable(caseId: number): void {
    const { archived, retention_hold } = assertCaseArchiveStateConsistent(caseId);
    if (!archived) throw new Error('Only archived cases can be purged.');
    if (retention_hold) {
      throw new QelError('QEL_CASE_RETENTION_HOLD', 'Case purge is blocked by a retention hold.');
    }
    const held = filesOnLegalHold.all(caseId).map(evidenceLabel);
    if (held.length) {
      const have = held.length === 1 ? 'has' : 'have';
      throw new QelError(
        'QEL_CASE_LEGAL_HOLD',
        `${countOf(held.length, 'file')} of the case ${have} the flag "${LEGAL_HOLD}": ${listNames(held, 5)}. To purge the case, restore it, take the flag off and archive it again.`,
      );
    }
  }

  function assertOwnFolder({ id, case_no }: PurgedCase): void {
    const other = findManagedCaseIdentityCollision(caseNumbers.all(), case_no, id);
    if (!other) return;
    throw new QelError(
      'QEL_CASE_STORAGE_IDENTITY_COLLISION',
      `Case purge blocked because ${case_no} and ${other.case_no} share a Windows storage identity.`,
    );
  }

  function evidenceRootIn(dataDir: string): string {
    const { useCustomEvidenceRoot, evidenceRoot } = readRecord(getSetting('storage'));
    const custom = useCustomEvidenceRoot ? readText(evidenceRoot) : '';
    // Every user can write the setting, and would have a purge delete folders of the user who runs it.
    return custom && isInside(dataDir, custom) ? custom : join(dataDir, 'evidence');
  }

  function artifactsOf(
    { id, case_no, vehicles_json }: PurgedCase,
    dataDir: string,
    evidenceRoot: string,
    provenPackages: ProvenPackages,
  ) {
    const vehiclePhotos = readJsonList(vehicles_json).map((entry) =>
      readText(readRecord(entry).photoOriginalPath),
    );
    const items = evidenceRows.all(id);
    const formerRoots = findEvidenceRoots(dataDir).filter(
      (root) => targetPathKey(root) !== targetPathKey(evidenceRoot),
    );
    // A missing database may come back, and this case have been entered under the number of one of its own.
    const holdsEarlier = findManagedCaseIdentityCollision(earlierFolders.all(), case_no) !== null;
    const ownFolder = (label: string, path: string) => (holdsEarlier ? [] : [{ label, path }]);
    return buildCasePurgeArtifactManifest(
      {
        evidenceRows: items,
        packages: packages.all(id),
        entityPhotoPaths: [...photoPaths.flatMap((paths) => paths.all(id)), ...vehiclePhotos],
        folders: [
          // After a restore, no record names what lies below an earlier root.
          ...formerRoots.flatMap((root) => [
            ...ownFolder(
              'case folder below a former evidence root',
              buildManagedCaseDirectory(root, case_no),
            ),
            ...items.map((item) => ({
              label: `evidence media directory ${item.id} below a former evidence root`,
              path: getPhysicalEvidenceDir(root, item.id),
            })),
          ]),
          ...ownFolder('case entity photos', buildCaseEntityPhotoDirectory(evidenceRoot, case_no)),
          { label: 'managed Timeline Recon assets', path: buildManagedReconCaseDirectory(dataDir, id) },
          { label: 'managed Statement artifacts', path: buildManagedStatementCaseDirectory(dataDir, id) },
          {
            label: 'retained Incident Map snapshots',
            path: buildManagedMapSnapshotCaseDirectory(dataDir, id),
          },
          { label: 'managed building-plan sources', path: buildManagedMapPlanCaseDirectory(dataDir, id) },
        ],
      },
      { caseNo: case_no, dataRoot: dataDir, evidenceRoot, provenPackages },
    );
  }

  /** The page tells the user who purges the case. */
  function tellOfLeftFiles(
    left: readonly LeftFile[],
    caseNo: string,
    { actor, administrators }: { readonly actor: string; readonly administrators: readonly string[] },
  ): void {
    const lineOf = (file: LeftFile) => `Purge of ${caseNo}: ${describeLeftFile(file)}`;
    for (const file of left) addLog({ level: 'Warn', category: 'Purge', actor, message: lineOf(file) });
    const users = new Set([...administrators, ...left.flatMap(({ exportedBy }) => exportedBy ?? [])]);
    users.delete(actor);
    for (const user of users) {
      const theirs = left.filter(({ exportedBy }) => exportedBy === user || administrators.includes(user));
      if (theirs.length) keepLeftFiles(user, theirs.map(lineOf));
    }
  }

  /** Never throws: the purge is already committed. */
  function recordWarning(message: string, meta: object): void {
    const entry: AuditLogEntry = { level: 'Warn', category: 'Purge', message, meta };
    try {
      addLog(entry);
    } catch (error) {
      log.error('The audit log could not take a purge warning.', { ...entry, error: messageOf(error) });
    }
  }

  function purge(
    purged: PurgedCase,
    actor: string,
    { automatic = false, provenPackages = new Map(), administrators = [] }: PurgeOptions,
  ): CasePurgeResult {
    const { id: caseId, case_no: caseNo, title } = purged;
    const dataDir = dirname(db.name);
    const evidenceRoot = evidenceRootIn(dataDir);
    const { entries, preserved } = artifactsOf(purged, dataDir, evidenceRoot, provenPackages);
    const references = createArtifactReferenceIndex(db, caseId);
    references.assertNoOverlap(entries.map(({ targetPath }) => targetPath));

    function removeRecords(movedCount: number): void {
      purgeCasePlaybackCache(caseId);
      runPurgeTransaction(() => {
        assertCasePurgeable(caseId);
        keepGivenNumbers(db, { caseId });
        const removedGraphLinkCount = deleteCaseRecords(caseId);
        tellOfLeftFiles(preserved, caseNo, { actor, administrators });
        addLog({
          level: 'Audit',
          category: 'Purge',
          actor,
          message: `Case purged: ${caseNo}`,
          meta: {
            caseId,
            caseNo,
            title,
            purgedAt: isoNow(),
            automatic,
            artifactScope: 'QEL-managed shared case artifacts and the current Windows profile derived cache',
            externalReconReferencesPreserved: true,
            otherWindowsProfileDerivedCachesOutsideScope: true,
            managedArtifactCount: movedCount,
            removedGraphLinkCount,
            ...boundedPreservedArtifacts(preserved),
          },
        });
      });
    }

    // The files are deleted right after the commit, so a power cut must not be able to take it back.
    db.pragma('synchronous = FULL');
    const cleanupWarnings = commitCasePurgeWithArtifacts(entries, removeRecords, {
      caseId,
      journalDir: purgeJournalFolder(dataDir),
      managedCaseDirectory: buildManagedCaseDirectory(evidenceRoot, caseNo),
      references,
    });
    if (cleanupWarnings.length) {
      log.warn('Case purge committed with managed cleanup warnings.', { caseId, cleanupWarnings });
      recordWarning('Case purge committed, but managed artifact cleanup requires attention.', {
        caseId,
        cleanupErrors: cleanupWarnings,
      });
    }
    return { ok: true, cleanupWarnings, preservedArtifacts: preserved };
  }

  return {
    assertCasePurgeable,

    purgeCase(caseId, actor, options = {}) {
      const purged = caseToPurge.get(caseId);
      if (!purged) return { ok: false, error: 'Case not found' };
      assertCasePurgeable(caseId);
      assertOwnFolder(purged);
      try {
        return purge(purged, actor, options);
      } catch (error) {
        const { details } = readRecord(error);
        log.error('Case purge failed before commit.', { caseId, error: messageOf(error), details });
        throw error;
      }
    },

    reclaimPurgedSpace(caseId) {
      // VACUUM writes to the WAL, so the file shrinks only at the checkpoint.
      const steps = { VACUUM: 'VACUUM', 'WAL checkpoint': 'PRAGMA wal_checkpoint(TRUNCATE)' };
      for (const [name, sql] of Object.entries(steps)) {
        try {
          db.exec(sql);
        } catch (error) {
          recordWarning(`${name} failed after purge`, { caseId, error: messageOf(error) });
        }
      }
    },
  };
}
