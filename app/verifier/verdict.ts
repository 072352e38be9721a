/*
 * Sums up a list of results as counts, a yes or no, and a sentence for the user. What file
 * managers leave behind is set aside first and has no say in the verdict.
 */
import { countOf } from '../src/shared/text.ts';
import type { Status, VerifierResult } from './compare-files.ts';

export function judgeResults(found: readonly VerifierResult[]) {
  const results = found.filter(({ type }) => type !== 'file_manager_file');
  const files = results.filter(({ type }) => type !== 'unlisted_folder');
  const count = (status: Status) => files.filter((file) => file.status === status).length;
  const counts = {
    intact: count('INTACT'),
    modified: count('MODIFIED'),
    missing: count('MISSING'),
    unreadable: count('COULD NOT READ'),
    unopened: results.length - files.length,
    unexpected: count('NOT IN MANIFEST'),
    fromFileManager: found.length - results.length,
  };
  // A count of zero yields 0 instead of a text, and the filter drops it.
  const problems = [
    counts.modified && `${countOf(counts.modified, 'file')} modified`,
    counts.missing && `${countOf(counts.missing, 'file')} missing from package`,
    counts.unreadable && `${countOf(counts.unreadable, 'file')} could not be read`,
    counts.unopened && `${countOf(counts.unopened, 'folder')} could not be opened`,
    counts.unexpected && `${countOf(counts.unexpected, 'file')} not listed in the manifest`,
  ].filter(Boolean);
  // Folders that couldn't be opened stay in `results` but never count as intact: 5 intact files
  // and one such folder give 5 against 6. An empty list fails too.
  const isVerified = results.length > 0 && counts.intact === results.length;
  const label = isVerified
    ? `All ${countOf(results.length, 'file')} verified intact`
    : `NOT VERIFIED: ${problems.join(', ') || 'no files were checked'}`;
  return { ...counts, isVerified, label };
}
