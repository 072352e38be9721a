/** The pictures of locked maps lie in `map-snapshots/case-<id>/`. Nothing changes or removes one until its case is purged. */
import { lstatSync } from 'node:fs';
import { open } from 'node:fs/promises';
import type { MapArtifact } from '../../../shared/cases/map-records.ts';
import { QelError } from '../../../shared/errors.ts';
import {
  inspectRetainedGeometry,
  type RetainedDisplayGeometry,
} from '../../../shared/maps/retained-geometry.ts';
import { hashFileWithWorker } from '../../../utils/files/index.ts';
import { resolveMapFile } from '../map-file-path.ts';

/** The beginning of every PNG: its signature, and the chunk with its size. */
const HEADER_BYTES = 33;
const HEADER_START = Buffer.from('89504e470d0a1a0a0000000d49484452', 'hex');
/** The bit depths that each colour type can have. */
const DEPTHS: Readonly<Record<number, readonly number[]>> = {
  0: [1, 2, 4, 8, 16],
  2: [8, 16],
  3: [1, 2, 4, 8],
  4: [8, 16],
  6: [8, 16],
};

/** Reads the size of a picture, in its own pixels. */
export async function readPngDimensions(path: string) {
  const file = await open(path);
  try {
    const header = Buffer.alloc(HEADER_BYTES);
    await file.read(header, 0, HEADER_BYTES, 0);
    const [width, height] = [header.readInt32BE(16), header.readInt32BE(20)];
    const [depth = 0, colours = 0, compression, filter, interlace = 0] = header.subarray(24);
    const isValid =
      header.subarray(0, HEADER_START.length).equals(HEADER_START) &&
      Math.min(width, height) > 0 &&
      DEPTHS[colours]?.includes(depth) &&
      !compression &&
      !filter &&
      interlace <= 1;
    if (!isValid) throw new Error('Retained map PNG header is invalid.');
    return { width, height };
  } finally {
    await file.close();
  }
}

export interface VerifiedMapSnapshot {
  readonly filePath: string;
  readonly sha256: string;
  readonly sizeBytes: number;
  /** Whether places can be found in the picture. One of an earlier version may only be shown as a whole. */
  readonly displayGeometry: RetainedDisplayGeometry;
}

/** Proves that a picture is the one that was locked. Use it before every use of such a picture. */
export async function verifyMapSnapshotArtifact(
  dataDir: string,
  { pngRelativePath, pngSha256, pngSizeBytes, scene }: MapArtifact,
): Promise<VerifiedMapSnapshot> {
  const filePath = resolveMapFile(dataDir, 'map-snapshots', pngRelativePath);
  const sizeBytes = lstatSync(filePath, { throwIfNoEntry: false })?.size;
  if (sizeBytes === undefined) throw new Error('The retained Incident Map snapshot is missing.');
  const sha256 = sizeBytes === pngSizeBytes && (await hashFileWithWorker(filePath, { broadcast: false }));
  if (!sha256 || sha256 !== pngSha256) {
    throw new Error('The retained Incident Map snapshot no longer matches its recorded integrity baseline.');
  }
  const displayGeometry = inspectRetainedGeometry(scene, await readPngDimensions(filePath));
  return { filePath, sha256, sizeBytes, displayGeometry };
}

/** For outputs that need to know which part of the map a picture shows. */
export function assertRetainedGeometrySupported({ displayGeometry }: VerifiedMapSnapshot) {
  if (displayGeometry.supported) return displayGeometry.geometry;
  throw new QelError(
    'QEL_MAP_GEOMETRY_UNSUPPORTED',
    `This derived Incident Map output cannot be produced accurately: ${displayGeometry.reason}`,
  );
}
