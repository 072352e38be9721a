import type { PurgedCase } from '../../src/shared/cases/case-changes.ts';
import { countOf } from '../../src/shared/text.ts';
import { readRecord, readText } from '../../src/shared/values/read.ts';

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
  const areAll = (reason: RegExp) =>
    preservedArtifacts.every((one) => reason.test(readText(readRecord(one).reason)));
  let reason = `QEL could not confirm ${theyAre} in this case's managed storage`;
  if (areAll(/^outside_managed_storage$/)) reason = `${theyAre} outside managed storage`;
  if (areAll(/_package$/)) reason = `QEL could not prove that ${theyAre} what was exported`;
  return `${purged} ${files} not removed because ${reason}; see the audit record.`;
}
