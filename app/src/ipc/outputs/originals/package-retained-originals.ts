/** The files that a case keeps beside its evidence and photos. Each area hands in its own. */
import { basename } from 'node:path';
import { sha256 } from '../../../db/cases/embedded-records.ts';
import type { QelDb } from '../../../db/qel-db.ts';
import type { ArtifactId } from '../../../shared/outputs/original-check.ts';
import { inspectFileIdentity } from '../../../utils/files/index.ts';
import { runSynchronousCheck } from '../export-guard.ts';
import type { ExportOriginalDescriptor } from './capture-types.ts';
import { toDisplayName } from './original-checks.ts';

/** One file as its area has recorded it. */
export interface RetainedFile {
  readonly artifactId: ArtifactId;
  /** A label such as `statement_pdf`. */
  readonly role: string;
  readonly sourcePath: string;
  readonly hash: string | null;
  /** The name under which the file came in; may be empty. */
  readonly originalName: string;
}

/** What one area keeps for a case. */
export interface RetainedArea<Records = unknown, File extends RetainedFile = RetainedFile> {
  /** Returns what the package says of them. */
  readRecords(): Records;
  listFiles(records: Records): readonly File[];
  /** Lists at least the same files until one of them is removed. Default: what is listed for the records of that time. */
  listKept?(): readonly RetainedFile[];
}

type RetainedAreas = Readonly<Record<string, RetainedArea>>;

export interface RetainedOriginalsRequest<Areas extends RetainedAreas> {
  readonly db: Pick<QelDb, 'getChangeStamp'>;
  readonly caseId: number;
  readonly areas: Areas;
  /** The export's synchronous check of window, user and database. */
  readonly assertCurrent: () => unknown;
}

export interface PackageRetainedOriginals<Areas extends RetainedAreas> {
  /** One for each file, for `capturePackageOriginals`. */
  readonly descriptors: readonly ExportOriginalDescriptor[];
  /** What each area has read. */
  readonly records: { readonly [Area in keyof Areas]: ReturnType<Areas[Area]['readRecords']> };
  /** What each area has listed. */
  readonly files: { readonly [Area in keyof Areas]: ReturnType<Areas[Area]['listFiles']> };
  /**
   * Throws if a file is no longer recorded, or has another path or baseline. Reads the records again only after a write
   * to the database.
   */
  readonly assertCurrent: () => void;
}

const recordOf = ({ artifactId, sourcePath, hash }: RetainedFile): string =>
  JSON.stringify([artifactId, sourcePath, hash]);

/** Returns null for a name with nothing to show. */
export const retainedDisplayName = (name: string): string | null => toDisplayName(name.trim()).trim() || null;

export function collectPackageRetainedOriginals<Areas extends RetainedAreas>(
  request: RetainedOriginalsRequest<Areas>,
): PackageRetainedOriginals<Areas> {
  const { db, caseId } = request;
  const areas = Object.entries(request.areas);
  // The stamp is taken first, so that a write during the read leads to another read.
  let acceptedStamp = db.getChangeStamp();
  const records = areas.map(([, area]) => area.readRecords());
  const revisionId = sha256(JSON.stringify(records));
  const listed = areas.map(([name, area], index) => [name, area.listFiles(records[index])] as const);

  function assertCurrent(): void {
    runSynchronousCheck(request.assertCurrent);
    const stamp = db.getChangeStamp();
    if (stamp === acceptedStamp) return;
    for (const [index, [, area]] of areas.entries()) {
      const kept = new Set((area.listKept?.() ?? area.listFiles(area.readRecords())).map(recordOf));
      if (listed[index]?.[1].every((file) => kept.has(recordOf(file)))) continue;
      throw new Error('Package retained records changed. Reload and try again.');
    }
    acceptedStamp = stamp;
  }

  const byFile = new Map<string, ExportOriginalDescriptor>();
  for (const { artifactId, role, sourcePath, hash, originalName } of listed.flatMap(([, files]) => files)) {
    inspectFileIdentity(sourcePath, { allowHardLinks: true }); // Refuses a link on the way.
    const earlier = byFile.get(sourcePath.toLowerCase());
    if (earlier && earlier.baseline.hash !== hash) {
      throw new Error('Retained originals have conflicting baselines.');
    }
    if (earlier) continue;
    byFile.set(sourcePath.toLowerCase(), {
      artifactId,
      caseId,
      revisionId,
      role,
      ownership: 'retained_case_artifact',
      sourcePath,
      displayName: retainedDisplayName(originalName) ?? basename(sourcePath),
      baseline: { hash, origin: 'recorded_origin_unknown' },
    });
  }
  const files = Object.fromEntries(listed) as PackageRetainedOriginals<Areas>['files'];
  const named = Object.fromEntries(areas.map(([name], index) => [name, records[index]]));
  return {
    descriptors: [...byFile.values()],
    records: named as PackageRetainedOriginals<Areas>['records'],
    files,
    assertCurrent,
  };
}
