/*
 * Merges a requested change of a clip's times with the stored ones, checks the pair that would
 * result, and hands back the patch with normalised times.
 */
import type { ReconClip } from '../../shared/recon/recon-records.ts';
import { readText } from '../../shared/values/read.ts';

type Place = Pick<ReconClip, 'clipStartAt' | 'clipEndAt'>;
type Patch = Readonly<Record<string, unknown>>;

const LABELS = { clipStartAt: 'Clip start', clipEndAt: 'Clip end' } as const;
const ISO_TIME = /^\d{4}-\d{2}-\d{2}T/;

/** Returns the patch with its times as UTC instants. Throws if the clip would end without a start, or before it. */
export function normalizeReconClipPlacementPatch(patch: Patch, current: Place): Patch {
  const given: Partial<Record<keyof Place, string | null>> = {};
  for (const [field, label] of Object.entries(LABELS) as [keyof Place, string][]) {
    // Presence is tested, not truth: an absent field keeps its stored time, while null clears it.
    if (field in patch) given[field] = readInstant(patch[field], label);
  }
  const { clipStartAt, clipEndAt } = { ...current, ...given };
  if (clipEndAt && !clipStartAt) throw new Error('Clip end requires a clip start.');
  if (clipStartAt && clipEndAt && Date.parse(clipEndAt) <= Date.parse(clipStartAt)) {
    throw new Error('Clip end must be after clip start.');
  }
  return { ...patch, ...given };
}

function readInstant(value: unknown, label: string): string | null {
  const text = readText(value);
  if (!text) return null;
  // "2024-01-15T10:00:00+01:00" becomes "2024-01-15T09:00:00.000Z". Text without a leading ISO
  // date, such as "Door 5", is turned into NaN, since Date might parse it leniently.
  const instant = new Date(typeof value === 'number' ? value : ISO_TIME.test(text) ? text : Number.NaN);
  if (Number.isNaN(instant.getTime())) throw new Error(`${label} must be a valid date and time.`);
  return instant.toISOString();
}
