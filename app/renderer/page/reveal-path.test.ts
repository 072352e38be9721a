/*
 * Checks which toasts follow a request to show a file, and for which roles and paths the folder
 * button exists. Both tests share the context that `init` stores: the first sets it with a fake
 * host, and the second needs it for the role check, so their order matters.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { PublicSession } from '../../src/shared/channels/access.ts';
import type { QelApi } from '../../src/shared/channels/bridge.ts';
import { qelRevealPathUi } from './reveal-path.ts';
import { qelRoleActions } from './role-actions.ts';
import { holdSession, publishSession } from './session.ts';

const ELSEWHERE = 'Reveal is only available for QEL-managed evidence and recent export destinations.';

test('a file is shown in its folder, or the user reads why not', async () => {
  const asked: string[] = [];
  const told: unknown[] = [];
  const exportsReveal = async (path: string) => {
    asked.push(path);
    // A call that throws, unlike an answer with `ok: false`, ends in an error toast.
    if (path === 'gone') throw new Error("Error invoking remote method 'exports:reveal': Error: ");
    return path === 'C:\\a.pdf' ? { ok: true } : { ok: false, error: ELSEWHERE };
  };
  qelRevealPathUi.init({
    api: { exportsReveal } as unknown as QelApi,
    showToast: (...toast) => told.push(toast),
    roles: qelRoleActions,
  });

  for (const path of [' C:\\a.pdf ', ' ', 'D:\\b.pdf', 'gone'])
    await qelRevealPathUi.revealPathWithFeedback(path);

  // The path is trimmed before the call, and a blank one never reaches the host.
  assert.deepEqual(asked, ['C:\\a.pdf', 'D:\\b.pdf', 'gone']);
  // Success is silent, so four paths leave three toasts.
  assert.deepEqual(told, [
    ['File path not available for this item.', 'warning'],
    [ELSEWHERE, 'warning', 7000],
    ['Unable to open the containing folder right now.', 'error', 7000],
  ]);
});

test('a folder is offered only where it can be opened, and to who may open it', () => {
  const offerTo = (role: string, path: string) => {
    holdSession({ token: role, session: { role } as PublicSession });
    publishSession();
    return qelRevealPathUi.folderButtonFor(path)?.label;
  };
  assert.equal(offerTo('investigator', 'C:\\a.pdf'), 'Show in folder');
  assert.equal(offerTo('officer', 'C:\\a.pdf'), undefined);
  // An admin passes the role check, so only the path can withhold the button here.
  for (const path of ['', '  ', '\\\\server\\a.pdf', ' //server/a.pdf'])
    assert.equal(offerTo('admin', path), undefined, path);
});
