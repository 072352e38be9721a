import { hostMessageOf } from './host-message.ts';
import { qelRoleActions } from './role-actions.ts';

/** How the sentence about a failure goes on after the action's name. The first that fits what the host said holds. */
const ENDINGS: readonly (readonly [said: RegExp, ending: string])[] = [
  [/^cancell?ed$/i, 'was cancelled.'],
  [
    /timeout|timed out/i,
    'timed out. Try again, and if it keeps happening reduce the amount of data in one operation.',
  ],
  [
    // Not a bare "not found": records are refused with those words, too.
    /enoent|\b(files?|folder|directory|path)\b.*not found/i,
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
    /archive extraction failed|zip extraction failed/i,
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
 * What the user is told when something failed. `action` names it as the sentence's subject: "Saving notes",
 * "Importing digital evidence". The fallback is for an error that says nothing.
 */
export function formatActionError(
  action: string,
  error: unknown,
  { fallback = `${action} failed. Please try again.` } = {},
): string {
  const said = hostMessageOf(error);
  if (!said) return fallback;
  if (/^unauthorized$/i.test(said)) return qelRoleActions.message();
  if (/restore already in progress/i.test(said) || (/restore/i.test(action) && /busy/i.test(said))) {
    return 'Restore is already in progress. Wait for it to finish, then try again.';
  }
  const ending = ENDINGS.find(([pattern]) => pattern.test(said))?.[1];
  return `${action} ${ending ?? `failed: ${said}`}`;
}
