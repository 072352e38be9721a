import type { PurgedCase } from '../../src/shared/cases/case-changes.ts';
import { countOf } from '../../src/shared/text.ts';
import { readRecord } from '../../src/shared/values/read.ts';

/** Tells how a purge ended. It names no kept file; the audit record does. */
export function describePurge(
  caseNo: string,
  { cleanupWarnings, preservedArtifacts }: Pick<PurgedCase, 'cleanupWarnings' | 'preservedArtifacts'>,
): string {
  const warnings = cleanupWarnings.length
    ? ` with ${countOf(cleanupWarnings.length, 'cleanup warning')}`
    : '';
  const purged = `Case ${caseNo} purged${warnings}.`;
  const { length: kept } = preservedArtifacts;
  if (!kept) return purged;

  const [files, theyAre] = kept === 1 ? ['1 file was', 'it is'] : [`${kept} files were`, 'they are'];
  const reason = preservedArtifacts.every((one) => readRecord(one).reason === 'outside_managed_storage')
    ? `${theyAre} outside managed storage`
    : `QEL could not confirm ${theyAre} in this case's managed storage`;
  return `${purged} ${files} not removed because ${reason}; see the audit record.`;
}
