/*
 * Checks the restart with real processes: a built program asks for it, is killed, and must run a
 * second time with the same arguments.
 */
import assert from 'node:assert/strict';
import { spawn } from 'node:child_process';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import { test } from 'node:test';
import { buildProgram } from '../../../tests/build-program.ts';

/**
 * The mark file tells the runs apart. The first creates it and asks for the restart; the second
 * finds it and only prints, which ends the chain.
 */
const SOURCE = `
  import { existsSync, writeFileSync } from 'node:fs';
  import { relaunchAtExit } from './app/src/shell/relaunch.ts';
  const [mark, word] = process.argv.slice(2);
  console.log(word);
  if (!existsSync(mark)) {
    writeFileSync(mark, '');
    relaunchAtExit();
    setTimeout(() => {
      console.log('end');
      process.kill(process.pid, 'SIGKILL');
    }, 300);
  }
`;

test('the application starts again with its arguments, once its process has ended', async () => {
  const program = await buildProgram('relaunch-launch', SOURCE);
  const mark = join(mkdtempSync(join(tmpdir(), 'relaunch-')), 'mark');
  const child = spawn(process.execPath, [program, mark, 'two words'], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // The restarted program inherits the pipe, so `text` waits for its output too.
  assert.equal(await text(child.stdout), 'two words\nend\ntwo words\n');
});
