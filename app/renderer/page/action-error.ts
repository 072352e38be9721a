import { codeOf } from '../../src/shared/errors.ts';
import { hostMessageOf } from './host-message.ts';
import { currentSession } from './session.ts';

/** The ending that follows the action's name. The first pattern that matches the host's message wins. */
const ENDINGS: readonly (readonly [said: RegExp, ending: string])[] = [
  [/^cancell?ed$/i, 'was cancelled.'],
  [
    /timeout|timed out/i,
    'timed out. Try again, and if it keeps happening reduce the amount of data in one operation.',
  ],
  [
    // Not a bare "not found": records are refused with those words, too, and so is a file that is no ZIP archive.
    /enoent|(?<!end-of-)\b(files?|folder|directory|path)\b.*not found/i,
    'failed because the selected file or folder could not be found. Check that it still exists and try again.',
  ],
  [
    /eacces|eperm|access is denied|permission denied/i,
    'failed because QEL does not have permission to access that file or folder. Try a different location or adjust Windows permissions.',
  ],
  [
    /cannot use that path|invalid storage path|unsafe delete blocked|managed storage|managed path/i,
    'failed because that folder is not allowed. Choose a QEL-managed folder instead of Desktop, Documents, Downloads, or another system path.',
  ],
  [
    /archive extraction failed|zip extraction failed|end-of-directory metadata/i,
    'failed because the ZIP archive could not be opened. Make sure you selected a valid QEL backup or export package.',
  ],
  [
    /archive creation failed|zip failed/i,
    'failed while creating the archive. Check free disk space and try again.',
  ],
  [/sql.*busy|busy.*sql/is, 'could not finish because the database is busy. Wait a moment and try again.'],
  [
    /file job.*(exited|background)|(exited|background).*file job/is,
    'failed while processing files in the background. Try again, and if the problem continues restart QEL before retrying.',
  ],
];

/**
 * Words a failure for the user. `action` is the sentence's subject, such as "Saving notes". The fallback is used for
 * an error without a message.
 */
export function formatActionError(
  action: string,
  error: unknown,
  { fallback = `${action} failed. Please try again.` } = {},
): string {
  const said = hostMessageOf(error);
  if (!said) return fallback;
  if (codeOf(error) === 'QEL_CHANGED_MEANWHILE') return said;
  if (/^unauthorized$/i.test(said)) {
    // An administrator has changed the role since the sign-in, so the page can't name it.
    return currentSession() ? 'Your role does not allow this action.' : 'Sign in to continue.';
  }
  if (/restore already in progress/i.test(said) || (/restore/i.test(action) && /busy/i.test(said))) {
    return 'Restore is already in progress. Wait for it to finish, then try again.';
  }
  const ending = ENDINGS.find(([pattern]) => pattern.test(said))?.[1];
  return `${action} ${ending ?? `failed: ${said}`}`;
}
