/*
 * Checks the log file and the console echo against real files and streams. Each file test gets a
 * temporary folder, so the lines it reads back are its own. The last test uses two writable
 * streams in place of the console and needs no folder.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Writable } from 'node:stream';
import { beforeEach, describe, test } from 'node:test';
import { setImmediate } from 'node:timers/promises';
import { createConsoleEcho, createLogger } from './rolling-log.ts';

describe('the log', () => {
  let folder: string;
  beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), 'log-'));
    // A logger settles its path when it is created, so these must be set before a test calls
    // `createLogger`.
    process.env.XDG_CONFIG_HOME = process.env.LOCALAPPDATA = folder;
  });

  test('keeps each line with its detail, also one that JSON cannot hold', () => {
    const log = createLogger('maps');
    const circle: Record<string, unknown> = {};
    circle.self = circle;
    // The function gives no JSON at all, so nothing is added. The circle makes `JSON.stringify`
    // throw and falls back to `String`. The last object fails both ways: JSON has no bigint, and
    // without a prototype there is no `toString`.
    const rows: [detail: unknown, kept: string][] = [
      [undefined, ''],
      [null, ''],
      [() => 1, ''],
      [{ code: null }, ' {"code":null}'],
      [circle, ' "[object Object]"'],
      [Object.assign(Object.create(null), { size: 1n }), ' "[unserializable]"'],
    ];
    for (const [detail] of rows) log.warn('Tile lost.', detail);
    const lines = readFileSync(log.getDiagnostics().currentLog, 'utf8').split('\n');
    assert.match(lines[0] ?? '', /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z \[WARN\] \[maps\] Tile lost\.$/);
    // The final `undefined` comes from the empty string after the last newline, which has no
    // second part.
    assert.deepEqual(
      lines.map((line) => line.split('Tile lost.')[1]),
      [...rows.map(([, kept]) => kept), undefined],
    );
  });

  test('says what an error said, and where', () => {
    const log = createLogger('db');
    log.error('Failed.', new TypeError('no such table'));
    const line = readFileSync(log.getDiagnostics().currentLog, 'utf8');
    const detail = JSON.parse(line.slice(line.indexOf('{')));
    assert.deepEqual([detail.name, detail.message], ['TypeError', 'no such table']);
    assert.match(detail.stack, /rolling-log\.test/);
  });

  test('turns to a new file when one is full, and drops the oldest', () => {
    // With one byte as the limit, every file that holds a line is full, so each message after the
    // first rotates. `maxFiles` counts the current file too: on 'four', 'one' is deleted, 'two'
    // moves to `.2` and 'three' to `.1`.
    const log = createLogger('recon', { fileName: 'recon.log', maxBytes: 1, maxFiles: 3 });
    for (const message of ['one', 'two', 'three', 'four']) log.debug(message);
    const { logsDir } = log.getDiagnostics();
    const kept = readdirSync(logsDir).map((name) => [
      name,
      readFileSync(join(logsDir, name), 'utf8').trim().split(' ').at(-1),
    ]);
    assert.deepEqual(kept.sort(), [
      ['recon.log', 'four'],
      ['recon.log.1', 'three'],
      ['recon.log.2', 'two'],
    ]);
  });

  test('never stops the work that it tells of', () => {
    // A file in the folder's place makes `mkdirSync` fail; the test passes if `info` does not
    // throw.
    writeFileSync(join(folder, 'Kestrune'), 'a file where the folder should be');
    createLogger('main').info('Application starting.');
  });
});

test('the console hears every line until it has gone', async () => {
  const heard: string[] = [];
  // `void` drops the count that `push` returns, which `done` would otherwise take for an error.
  const output = new Writable({ write: (line, _encoding, done) => done(void heard.push(String(line))) });
  const broken = Object.assign(new Error('write EPIPE'), { code: 'EPIPE' });
  const echo = createConsoleEcho(output, new Writable({ write: (_line, _encoding, done) => done(broken) }));
  // The text is an argument of the format, so its own `%s` stays as it is. A null detail is
  // printed; only undefined is left out.
  echo('info', '[main] 100%s sure', null);
  echo('warn', '[main] This one finds the console closed.', undefined);
  // The stream reports its error after `write` has returned, so the echo learns of the break only
  // on a later turn.
  await setImmediate();
  echo('info', '[main] Anyone there?', undefined);
  assert.deepEqual(heard, ['[main] 100%s sure null\n']);
});
