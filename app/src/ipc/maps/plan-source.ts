/** The images of building plans lie in `map-plans/case-<id>/<plan>/`. A plan's revisions share one image. */
import { subtle } from 'node:crypto';
import { existsSync } from 'node:fs';
import type { MapPlanSource } from '../../db/maps/map-plans.ts';
import { type CheckedPath, vouchChecked } from '../../utils/files/index.ts';
import { resolveMapFile } from './map-file-path.ts';
import { type PlanImage, readPlanImage } from './plan-image.ts';

export interface VerifiedMapPlanSource extends PlanImage {
  readonly filePath: CheckedPath;
  readonly sha256: string;
}

/** Reads a plan's image and proves that it is what the revision records. Use it for every read of such an image. */
export async function verifyMapPlanArtifact(
  dataDir: string,
  source: MapPlanSource,
): Promise<VerifiedMapPlanSource> {
  const filePath = resolveMapFile(dataDir, 'map-plans', source.sourceRelativePath);
  if (!existsSync(filePath)) throw new Error('The managed building-plan source is missing.');
  const image = await readPlanImage(filePath).catch((cause: unknown) => {
    throw noLongerMatches(cause);
  });
  // `subtle` hashes off the host's thread.
  const sha256 = Buffer.from(await subtle.digest('SHA-256', image.bytes)).toString('hex');
  const matches =
    sha256 === source.sourceSha256 &&
    image.bytes.length === source.sourceSizeBytes &&
    image.mime === source.sourceMime &&
    image.width === source.sourceWidthPx &&
    image.height === source.sourceHeightPx;
  if (!matches) throw noLongerMatches();
  return { ...image, filePath: vouchChecked(filePath), sha256 };
}

const noLongerMatches = (cause?: unknown) =>
  new Error('The managed building-plan source no longer matches its recorded integrity baseline.', { cause });
