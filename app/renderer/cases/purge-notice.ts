/*
 * Puts the result of a purge into words: a single sentence or two for the notice, and a capped
 * list of lines for the operation's details.
 */
import type { PurgedCase } from '../../src/shared/cases/case-changes.ts';
import { describeLeftFile, type LeftFile } from '../../src/shared/cases/left-file.ts';
import { countOf } from '../../src/shared/text.ts';

const MAX_LINES = 500;

/** One line for each file that a purge has left. */
export function leftFileLines(left: readonly LeftFile[]): string[] {
  // With 503 files, `more` is 3: 500 lines follow and a last one that counts the other 3. With 500
  // or fewer it is zero or negative, and no line is added.
  const more = left.length - MAX_LINES;
  const lines = left.slice(0, MAX_LINES).map(describeLeftFile);
  return more > 0 ? [...lines, `… and ${more} more. System Logs names them all.`] : lines;
}

/** Tells how a purge ended. It names no kept file; File activity and the audit record do. */
export function describePurge(
  caseNo: string,
  {
    cleanupWarnings,
    preservedArtifacts,
  }: Pick<PurgedCase, 'cleanupWarnings'> & {
    readonly preservedArtifacts: readonly Pick<LeftFile, 'reason'>[];
  },
): string {
  const warnings = cleanupWarnings.length
    ? ` with ${countOf(cleanupWarnings.length, 'cleanup warning')}`
    : '';
  const purged = `Case ${caseNo} purged${warnings}.`;
  const { length: kept } = preservedArtifacts;
  if (!kept) return purged;

  const [files, theyAre] = kept === 1 ? ['1 file was', 'it is'] : [`${kept} files were`, 'they are'];
  // `every` is true for an empty list, so this relies on the return above when nothing was kept.
  const areAll = (pattern: RegExp) => preservedArtifacts.every(({ reason }) => pattern.test(reason));
  // The fallback for mixed or unknown reasons. A specific reason replaces it if it holds for all
  // files.
  let reason = `QEL could not confirm ${theyAre} in this case's managed storage`;
  if (areAll(/^outside_managed_storage$/)) reason = `${theyAre} outside managed storage`;
  if (areAll(/_package$|^missing_folder$|^network_share$/))
    reason = `QEL could not prove that ${theyAre} what was exported`;
  return `${purged} ${files} not removed because ${reason}; see the audit record.`;
}
