import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import { QelError } from '../shared/errors.ts';
import { buildStartupOperatorMessage, createFatalProcessHandlers } from './fatal-process-handler.ts';

function watchedHandlers() {
  const steps: string[] = [];
  // Records the step and then fails it. The sequence in the list can be complete only if each
  // failure is swallowed before the next step.
  const step = (name: string) => () => {
    steps.push(name);
    throw new Error('This step fails, too.');
  };
  const handlers = createFatalProcessHandlers({
    logger: { error: (_message, detail) => steps.push(Object(detail).error) },
    // The async wrapper turns the throw into a rejected promise, as a real error box would fail.
    showFatalError: async () => step('show')(),
    closeSystemLogDb: step('close system log'),
    closeDb: step('close cases'),
    terminate: (code) => steps.push(`end ${code}`),
  });
  return { steps, handlers };
}

describe('a failure that nothing else caught', () => {
  test('is logged and shown, and ends the process once, whatever fails on the way', async () => {
    const { steps, handlers } = watchedHandlers();
    // Both calls start before either has ended. The second finds the termination already begun: it
    // is logged and shown, but closes nothing and doesn't end the process again.
    await Promise.all([
      handlers.handleUncaughtException(new Error('first')),
      handlers.handleUnhandledRejection('second'),
    ]);
    // Steps of the second failure are left out here, because their place among the others depends
    // on how the two calls interleave. They are counted below.
    assert.deepEqual(
      steps.filter((step) => step !== 'second' && step !== 'show'),
      ['first', 'close system log', 'close cases', 'end 1'],
    );
    assert.equal(steps.filter((step) => step === 'show').length, 2);
    assert.ok(steps.includes('second'));
  });

  test('is nothing at all when only the console has gone', async () => {
    const { steps, handlers } = watchedHandlers();
    await handlers.handleUncaughtException(Object.assign(new Error('write'), { code: 'EPIPE' }));
    assert.deepEqual([steps, handlers.isTerminationStarted()], [[], false]);
  });
});

test('a start that fails tells its own reason only where the user can act on it', () => {
  const tell = (code: string) => buildStartupOperatorMessage(new QelError(code, 'The disk is full.'), '');
  assert.equal(
    tell('QEL_WORKSPACE_DISK_FULL'),
    'The disk is full.\n\nSupport reference: QEL_WORKSPACE_DISK_FULL\nLog file: the QEL application log',
  );
  for (const code of ['QEL_WORKSPACE_RESET_FAILED', 'QEL_WORKSPACE_MAINTENANCE_ACTIVE']) {
    assert.match(tell(code), /^The disk is full/);
  }
  assert.match(tell('ERR_DLOPEN_FAILED'), /^The system refused to load .*\n\n.*QEL_MODULE_BLOCKED\n/);
  // This code isn't among those whose own text is shown, so the general message and reference
  // replace both.
  assert.match(tell('QEL_WORKSPACE_IN_USE'), /^Kestrune encountered .*\n\n.*QEL_FATAL_MAIN_PROCESS\n/);
});
