import { writeFileSync } from 'node:fs';
import { homedir, hostname } from 'node:os';
import { thisProcess } from '../src/ipc/workspace/process-record.ts';
import { codeOf, messageOf } from '../src/shared/errors.ts';
import { withTimeout } from '../src/utils/flow.ts';

/** What a step found, or why it doesn't apply here. */
export type Finding = string | { readonly skipped: string };

export interface Report {
  heading(text: string): void;
  /** Runs a step and adds a line with its result and time. A failure is a result, too, and ends nothing. */
  step(name: string, work: () => Finding | Promise<Finding>): Promise<void>;
}

/** No step may hold up the others. */
const STEP_LIMIT_MS = 60_000;

/** Writes each line at once, so that the file tells how far the check came. */
export function openReport(file: string): Report {
  const lines: string[] = [];
  const add = (line: string) => {
    lines.push(withoutNames(line));
    writeFileSync(file, `\ufeff${lines.join('\r\n')}\r\n`);
    process.stdout.write(`${lines.at(-1)}\n`);
  };
  return {
    heading: (text) => add(`\n${text}`.replace('\n', lines.length ? '\r\n' : '')),
    async step(name, work) {
      const start = performance.now();
      const [mark, result] = await withTimeout(Promise.resolve().then(work), STEP_LIMIT_MS).then(
        (found) => (typeof found === 'string' ? ['ok', found] : ['--', found.skipped]),
        (error) => [
          'FAILED',
          [codeOf(error), messageOf(error), messageOf(error?.cause)].filter(Boolean).join(' | '),
        ],
      );
      const time = `${Math.round(performance.now() - start)} ms`;
      add(`${mark?.padEnd(6)} ${time.padStart(9)}  ${name}: ${result?.replace(/\s*\r?\n\s*/g, ' / ')}`);
    },
  };
}

/** The user's and the computer's name are nobody's business. */
export function withoutNames(text: string): string {
  const names = [homedir(), thisProcess.windowsUser, hostname()].filter((name) => name.length > 1);
  return names.reduce((rest, name) => {
    const whole = new RegExp(`(?<!\\w)${name.replace(/\W/g, '\\$&')}(?!\\w)`, 'gi');
    return rest.replace(whole, '(name)');
  }, text);
}
