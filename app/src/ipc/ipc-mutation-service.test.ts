/*
 * Tests the mutation service against a database and a logger that are kept in memory.
 * `openService` gives each test its own service together with the rows and log messages it has
 * produced, so the tests compare what was written and not how. One switch makes the database
 * refuse to open.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import { mutationResult, mutationWarning } from '../shared/mutation-result.ts';
import { createIpcMutationService } from './ipc-mutation-service.ts';

/**
 * Derived from what the service itself asks of `ensureDb`, so the rows here follow its signature.
 */
type Row = Parameters<ReturnType<Parameters<typeof createIpcMutationService>[0]['ensureDb']>['addLog']>[0];

/**
 * The messages of both log levels land in `lines` in the order of the calls. `state` is an object
 * so that a test can still change it after taking the result apart; a plain boolean would be a
 * copy.
 */
function openService() {
  const rows: Row[] = [];
  const lines: string[] = [];
  const state = { isOpen: true };
  const service = createIpcMutationService({
    ensureDb: () => {
      if (!state.isOpen) throw new Error('locked');
      return { addLog: (row) => rows.push(row) };
    },
    logger: { debug: (message) => lines.push(message), warn: (message) => lines.push(message) },
  });
  return { ...service, rows, lines, state };
}

test('the metadata of a trace row is cut to a bounded size', () => {
  const { writeTraceLog, rows } = openService();
  // Thirteen members, `m0` to `m12`, which is one more than a row keeps.
  const members = Object.fromEntries(Array.from({ length: 13 }, (_, index) => [`m${index}`, index]));
  writeTraceLog({
    message: 'x',
    meta: {
      text: ['a'.repeat(180), 'a'.repeat(181)],
      list: Array.from({ length: 10 }, (_, index) => index),
      deep: { b: { c: 1 } },
      none: undefined,
      members,
    },
  });
  const { m12: _cut, ...kept } = members;
  // A text of 180 characters stays whole, while one of 181 becomes 177 and three dots, which is
  // 180 again. Of ten list items eight stay, and a marker counts the other two.
  assert.deepEqual(rows[0]?.meta, {
    text: ['a'.repeat(180), `${'a'.repeat(177)}...`],
    list: [0, 1, 2, 3, 4, 5, 6, 7, '+2 more'],
    deep: { b: { c: '[max-depth]' } },
    none: null,
    members: { ...kept, __truncated: '+1 more' },
  });
});

test('rows with one key are at least two seconds apart', (context) => {
  // The clock is mocked, so the test sets the time instead of waiting for it.
  let now = 5;
  context.mock.method(performance, 'now', () => now);
  const { writeTraceLog } = openService();
  const writeAt = (time: number, throttleKey?: string) => {
    now = time;
    return writeTraceLog({ message: 'x', ...(throttleKey ? { throttleKey } : {}) });
  };
  // Key `a` is written at 5 and refused at 1005, only 1000 ms later. It is written again at 2005,
  // exactly 2000 ms after the first, so the refused call has not restarted the interval. Key `b`
  // has an interval of its own, and rows without a key are not held back at all.
  assert.deepEqual(
    [
      writeAt(5, 'a'),
      writeAt(1005, 'a'),
      writeAt(1005, 'b'),
      writeAt(1005),
      writeAt(1005),
      writeAt(2005, 'a'),
    ],
    [true, false, true, true, true, true],
  );
});

test('a database that is closed loses the row, not the change', () => {
  const { writeTraceLog, logSettingsMutationResult, state, lines } = openService();
  state.isOpen = false;
  assert.equal(writeTraceLog({ message: 'x' }), false);
  const result = mutationResult({});
  assert.equal(logSettingsMutationResult('storage', result, { value: {} }), result);
  // The first line comes from the trace row that failed. The settings change succeeded without
  // warnings, so it tries an audit row only, and the failure of that one is not logged. What
  // remains is its debug line.
  assert.deepEqual(lines, ['Trace log write failed.', 'settings:set mutation processed']);
});

test('a change is traced with how it ended', () => {
  const { traceMutationResult, rows } = openService();
  // The second warning has an empty code, so its message takes the place of the code in
  // `warningCodes`.
  const warnings = [mutationWarning('too_large', 'Too large.'), { code: '', message: 'No code.' }];
  const result = mutationResult({ ok: false, skipped: ['a'], warnings });
  // One item was skipped, but the `skippedCount` given here is 9 and wins over the counted one.
  traceMutationResult('evidence:add', result, { caseId: 7, actor: 'ann', meta: { skippedCount: 9 } });
  // Without the default, a missing row would end in a type error instead of a readable difference.
  const [{ meta, ...row } = {} as Row] = rows;
  assert.deepEqual(row, {
    level: 'Warning',
    category: 'Trace',
    caseId: 7,
    actor: 'ann',
    message: 'evidence:add mutation processed',
  });
  const { ok, skippedCount, warningCodes } = meta as Record<string, unknown>;
  assert.deepEqual([ok, skippedCount, warningCodes], [false, 9, ['too_large', 'No code.']]);
});

describe('a settings change leaves', () => {
  const warned = { warnings: [mutationWarning('notice', 'Look.')] };
  // Each expected row is its level and message, in the order of writing: the trace row, if there
  // is one, precedes the audit row. `users` is not an audited key, so its plain success leaves
  // nothing.
  const cases: [key: string, result: Parameters<typeof mutationResult>[0], rows: string[]][] = [
    ['storage', {}, ['Audit Setting changed: storage']],
    [
      'storage',
      { ok: false },
      ['Warning Setting update failed: storage', 'Warning Setting change failed: storage'],
    ],
    ['storage', { canceled: true }, ['Info Setting update canceled: storage']],
    ['locations', warned, ['Info Setting updated: locations', 'Audit Setting changed: locations']],
    ['users', {}, []],
  ];
  for (const [key, result, expected] of cases) {
    test(expected.join(' and ') || 'no row', () => {
      const { logSettingsMutationResult, rows } = openService();
      logSettingsMutationResult(key, mutationResult(result), { value: null, actor: 'ann' });
      assert.deepEqual(
        rows.map(({ level, message }) => `${level} ${message}`),
        expected,
      );
    });
  }

  test('the new value in its audit row, one level deeper than in its trace row', () => {
    const { logSettingsMutationResult, rows } = openService();
    const value = { separator: '-', templateOrder: ['date'], secret: 'x' };
    // The warning is needed to get a trace row besides the audit row.
    logSettingsMutationResult('file_naming', mutationResult(warned), { value });
    const [trace, audit] = rows.map((row) => row.meta);
    // Members that were not given appear with their defaults, and the unknown `secret` is dropped.
    const expected = {
      defaultLocation: '',
      defaultInitials: '',
      dateFormat: '',
      separator: '-',
      includeTime: true,
      autoSequence: false,
      autoFolders: true,
      lockAfterIntake: true,
      joinLocationCase: false,
      templateOrder: ['date'],
    };
    assert.deepEqual(audit, { key: 'file_naming', newValue: expected, ok: true });
    const traced = (trace as { value?: unknown }).value;
    // In the trace row the value lies inside the metadata when it is cut, so the items of
    // `templateOrder` reach the depth limit. The audit row holds a value that was cut on its own.
    assert.deepEqual(traced, { ...expected, templateOrder: ['[max-depth]'] });
  });
});
