/*
 * Checks when a new Windows sign-in is held to be the remedy for a refused workspace, and what the
 * operator is then shown. The query, the message box, the session check and the restart are all
 * passed in as functions, so the tests choose their answers and record the calls. The first group
 * covers how the query's answer is judged, the second how that verdict and the pressed button lead
 * to a restart, a second box or advice for the administrator.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import { QelError } from '../../shared/errors.ts';
import type { MessageBox } from '../../shell/shell.ts';
import { needsWorkspaceSessionRefresh, showWorkspaceAccessRecovery } from './workspace-access-recovery.ts';

describe('whether signing in again would help', () => {
  // Only an account that is enrolled while its token lacks the group gains from signing in again.
  // A missing `tokenHasGroup` is not the same as false, and an answer without an object proves
  // nothing.
  const rows: [answer: string, helps: boolean][] = [
    ['{"enrolled":true,"tokenHasGroup":false}\r\n', true],
    ['{"enrolled":true,"tokenHasGroup":true}', false],
    ['{"enrolled":false,"tokenHasGroup":false}', false],
    ['{"enrolled":true}', false],
    ['null', false],
    ['', false],
  ];
  for (const [answer, helps] of rows) {
    test(`Windows answers ${answer.trim() || 'nothing'}`, async () => {
      assert.equal(await needsWorkspaceSessionRefresh('win32', async () => answer), helps);
    });
  }

  test('a query that fails proves nothing, and no other system is asked', async () => {
    // The rejection must come out as false and not reach the caller.
    const fail = () => Promise.reject(new Error('timed out'));
    assert.equal(await needsWorkspaceSessionRefresh('win32', fail), false);
    assert.equal(await needsWorkspaceSessionRefresh('linux', async () => assert.fail()), false);
  });

  test('neither program nor modules come from where the environment points', async (t) => {
    const { SystemRoot, PSMODULEPATH } = process.env;
    t.after(() => {
      Object.assign(process.env, { SystemRoot, PSMODULEPATH });
      // Assigning undefined to `process.env` stores the text "undefined", so a variable that
      // wasn't set before has to be deleted.
      if (SystemRoot === undefined) delete process.env.SystemRoot;
      if (PSMODULEPATH === undefined) delete process.env.PSMODULEPATH;
    });
    Object.assign(process.env, { SystemRoot: 'D:\\Mine', PSMODULEPATH: 'D:\\Mine' });
    await needsWorkspaceSessionRefresh('win32', async (program, _args, environment = {}) => {
      const folder = 'C:\\Windows\\System32\\WindowsPowerShell\\v1.0';
      assert.equal(program, `${folder}\\powershell.exe`);
      // Windows ignores case in variable names, so every spelling is gathered; a leftover entry
      // with the folder from the environment would make the list differ.
      const modules = Object.entries(environment).filter(([name]) => /^psmodulepath$/i.test(name));
      assert.deepEqual(modules, [['PSModulePath', `${folder}\\Modules`]]);
      return '';
    });
  });
});

describe('the dialog for a refused workspace', () => {
  const denied = new QelError('QEL_WORKSPACE_ACCESS_DENIED', 'No.');

  /** Presses the given button in every box and tells what was shown and whether Windows was restarted. */
  async function recover(error: unknown, helps: boolean, button: number, logPath = '', restartFails = false) {
    const boxes: MessageBox[] = [];
    let restarts = 0;
    const handled = await showWorkspaceAccessRecovery(error, {
      dialog: {
        // The same button answers each box, so with 0 a failed restart is also followed by a press
        // in the second box.
        async showMessageBox(box) {
          boxes.push(box);
          return button;
        },
      },
      logPath,
      checkSession: async () => helps,
      restart: async () => {
        // Counted before the failure, so the number tells how often a restart was asked for, not
        // how often it worked.
        restarts++;
        if (restartFails) throw new Error('refused');
      },
    });
    return { handled, restarts, shown: boxes.map((box) => box.message), boxes };
  }

  test('any other error is left to others', async () => {
    // The session check would say yes and the button is “Restart now”, so only the error's code
    // can keep the box away.
    const other = new QelError('QEL_WORKSPACE_DISK_FULL', 'Full.');
    const { handled, shown } = await recover(other, true, 0);
    assert.deepEqual([handled, shown], [false, []]);
  });

  test('Windows restarts only at “Restart now”; Escape and Enter are “Restart later”', async () => {
    const now = await recover(denied, true, 0);
    const later = await recover(denied, true, 1);
    assert.deepEqual([now.handled, now.restarts, later.handled, later.restarts], [true, 1, true, 0]);
    // Button 1 is “Restart later”. `defaultId` is what Enter presses and `cancelId` what Escape
    // gives, so neither key can restart Windows by accident.
    assert.deepEqual([now.boxes[0]?.defaultId, now.boxes[0]?.cancelId], [1, 1]);
  });

  test('a restart that fails is told', async () => {
    const { shown } = await recover(denied, true, 0, '', true);
    assert.deepEqual(shown, ['Restart Windows to finish setup', 'Windows could not restart']);
  });

  test('without proof the operator is sent to the administrator, with what support needs', async () => {
    const { restarts, boxes } = await recover(denied, false, 0, 'C:\\app.log');
    // Button 0 is pressed here too, but without proof from the session check it must not restart
    // anything.
    assert.equal(restarts, 0);
    assert.match(
      boxes[0]?.detail ?? '',
      /\n\nSupport reference: QEL_WORKSPACE_ACCESS_DENIED\nLog file: C:\\app\.log$/,
    );
    // With an empty log path the detail has to end at the support reference, with no “Log file”
    // line after it.
    const withoutLog = await recover(denied, false, 0);
    assert.match(withoutLog.boxes[0]?.detail ?? '', /\n\nSupport reference: QEL_WORKSPACE_ACCESS_DENIED$/);
  });
});
