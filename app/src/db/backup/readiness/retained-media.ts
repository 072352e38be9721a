/** The earlier photos and attachments of an item, which only its custody history still names. */
import { dirname, join, win32 } from 'node:path';
import { ownedMediaPath, pathKey } from '../../custody/baseline-records.ts';
import { type CustodyMediaReference, mediaKey } from '../../custody/custody-media-history.ts';
import {
  type CurrentMedium,
  judgeVersion,
  locateMedium,
  type MediaSource,
  missingMedium,
} from './custody-media.ts';
import { evidenceIdentity, evidenceLabel } from './evidence-row.ts';
import { type BackupBlocker, type BackupEvidenceItem, PHASE } from './inventory-types.ts';
import { type LocatedFile, locate } from './original-files.ts';
import { block } from './original-state.ts';

/**
 * Drops the versions of the history that are a current medium and describes the rest, in the order
 * of the history's map.
 */
export function listRetainedMedia(
  source: MediaSource,
  current: readonly CurrentMedium[],
): BackupEvidenceItem[] {
  if (!source.versions.size) return [];
  // A current medium is entered under its recorded path and under the path where it was found,
  // since the two can differ. A match on either one keeps it from being listed again as retained.
  const listed = new Set(
    current.flatMap(({ mediaRole, recordedPath, filePath }) => [
      mediaKey(mediaRole, recordedPath),
      mediaKey(mediaRole, filePath),
    ]),
  );
  return [...source.versions]
    .filter(([key]) => !listed.has(key))
    .map(([, version]) => describeRetained(source, version, current));
}

function describeRetained(
  source: MediaSource,
  version: CustodyMediaReference,
  current: readonly CurrentMedium[],
): BackupEvidenceItem {
  const { row, isSafelyPlaced } = source;
  const { type: role, filePath: recordedPath } = version;
  const isRecordedInPlace = ownedMediaPath(recordedPath, row.id);
  // A path recorded outside the item's own place is looked up just as it stands; the search beside
  // the current medium is for owned paths.
  const { filePath, file } = isRecordedInPlace
    ? findRetained(source, version, current)
    : locate(recordedPath);
  // The win32 variant splits at both kinds of slash, so `C:\x\a.jpg` gives `a.jpg` on other
  // platforms, too.
  const retainedName = win32.basename(recordedPath);
  const { baseline, blocker } = judgeVersion(row, role, version);

  // The order decides the message: a missing file that was recorded in place is told as missing
  // before its place is checked. The result of `judgeVersion`, which may be null, counts only for
  // a present file that is owned and safely placed.
  function findBlocker(): BackupBlocker | null {
    if (isRecordedInPlace && file === 'missing') return missingMedium(row.id, `retained ${role}`);
    const isOwned = isRecordedInPlace && ownedMediaPath(filePath, row.id);
    // Three steps up from the file: `/r/7/photos/a.jpg` gives `/r`.
    const evidenceRoot = dirname(dirname(dirname(filePath)));
    if (isOwned && file === 'present' && isSafelyPlaced(evidenceRoot, filePath)) return blocker;
    const message = `Backup cannot continue because retained custody media for EV-${row.id} is outside its managed ownership directory.`;
    return block('unmanaged_identity', PHASE.evidence, message);
  }

  return {
    ...evidenceIdentity(row),
    kind: 'custody_retained',
    itemId: `evidence:${row.id}:retained:${role}:${retainedName.toLowerCase()}`,
    label: `${evidenceLabel(row)} (retained ${role} ${retainedName})`,
    jobLabel: `evidence ${row.id} retained ${role}`,
    filePath,
    file,
    baseline,
    blocker: findBlocker(),
    mediaRole: role,
    retainedName,
  };
}

/** Audit rows keep the paths of their time, so an earlier medium is looked for beside the current one first. */
function findRetained(
  source: MediaSource,
  { type, filePath }: CustodyMediaReference,
  current: readonly CurrentMedium[],
): LocatedFile {
  // A medium of the same role is preferred, as its folder is the likelier one; with no current
  // medium at all this is undefined.
  const neighbour = current.find(({ mediaRole }) => mediaRole === type) ?? current[0];
  if (!neighbour || !ownedMediaPath(neighbour.filePath, source.row.id)) return locateMedium(source, filePath);
  // If the history names `D:\old\a.jpg` and the current photo lies in `E:\new`, this looks for
  // `E:\new\a.jpg`.
  const beside = locate(join(dirname(neighbour.filePath), win32.basename(filePath)));
  // An unreadable file counts as found, too, and ends the search.
  if (beside.file !== 'missing') return beside;
  // Recorded paths still hold if the current medium is where its record says. After a restore it is elsewhere.
  const recorded = source.versions.get(mediaKey(neighbour.mediaRole, neighbour.recordedPath));
  const isUnmoved = recorded && pathKey(recorded.filePath) === pathKey(neighbour.filePath);
  // If the neighbour has moved or its record is unknown, the file is reported as missing beside
  // the neighbour, not at its old path.
  return isUnmoved ? locate(filePath) : beside;
}
