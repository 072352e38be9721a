/*
 * Checks the sentences that `formatActionError` makes from an action's name and whatever was
 * thrown. A table covers the wording by kind of error, and separate tests cover a caller's own
 * fallback and a refusal during a session. The table expects the wording for nobody signed in, so
 * the session test has to clean up after itself.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatActionError } from './action-error.ts';
import { forgetSession, holdSession, publishSession } from './session.ts';

/**
 * Imitates how Electron wraps an error from the main process. The user must read only the part
 * after the last prefix.
 */
const refusal = (said: string) => new Error(`Error invoking remote method 'db:restore': Error: ${said}`);

/**
 * A string must match completely, a pattern just the beginning. Some rows fix which rule wins:
 * 'EBUSY' has its own sentence for a database restore but not for notes, and a bare 'Canceled' is
 * a cancellation while 'Cancelled by the disk' is a failure.
 */
const cases: readonly (readonly [action: string, error: unknown, sentence: string | RegExp])[] = [
  ['Saving notes', refusal('The case is archived.'), 'Saving notes failed: The case is archived.'],
  ['Saving notes', refusal('Unauthorized'), 'Sign in to continue.'],
  ['Saving notes', new Error(''), 'Saving notes failed. Please try again.'],
  ['Saving notes', undefined, 'Saving notes failed. Please try again.'],
  ['Backup', 'Canceled', 'Backup was cancelled.'],
  ['Backup', 'Cancelled by the disk', 'Backup failed: Cancelled by the disk'],
  ['Database restore', 'EBUSY', /^Restore is already in progress\./],
  ['Saving notes', 'database is locked', /^Saving notes failed: The database is in use by another session\./],
  ['Saving notes', 'SQLITE_BUSY', /^Saving notes could not finish because the database is busy\./],
  ['Saving notes', 'EBUSY', 'Saving notes failed: EBUSY'],
  ['Import', 'Access is denied: source file not found', /^Import failed because the selected file/],
  [
    'Restoring the backup',
    'Archive end-of-directory metadata was not found.',
    /^Restoring the backup failed because the ZIP archive could not be opened\./,
  ],
  ['Saving the task', 'Task not found', 'Saving the task failed: Task not found'],
  ['Import', 'EPERM: operation not permitted', /^Import failed because QEL does not have permission/],
  ['Import', 'The file job has exited.', /^Import failed while processing files in the background\./],
];

for (const [action, error, sentence] of cases) {
  test(`${action}, ${error}: the user reads ${sentence}`, () => {
    const said = formatActionError(action, error);
    if (typeof sentence === 'string') assert.equal(said, sentence);
    else assert.match(said, sentence);
  });
}

test('the caller words a failure that says nothing', () => {
  assert.equal(formatActionError('Opening', null, { fallback: 'Not now.' }), 'Not now.');
});

test('a refusal for a role that was changed after the sign-in does not name the earlier one', () => {
  // With a session held, the same 'Unauthorized' no longer asks the user to sign in.
  holdSession({ token: 'a', session: { username: 'bo', role: 'investigator' } } as never);
  publishSession();
  assert.equal(
    formatActionError('Saving notes', refusal('Unauthorized')),
    'Your role does not allow this action.',
  );
  // The session outlives the test, so it is dropped here.
  forgetSession();
});
