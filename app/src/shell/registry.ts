import { getWindowsSystemBinary } from '../utils/windows-system.ts';
import { type RunProgram, runProgram } from './run-program.ts';

/**
 * The values of a key of Windows' registry. A key below it whose values are numbered becomes a list. Returns an empty
 * record if there is no such key, or if it can't be read.
 */
export async function readRegistry(
  key: string,
  run: RunProgram = runProgram,
): Promise<Readonly<Record<string, unknown>>> {
  const answer = await run(getWindowsSystemBinary('reg'), ['query', key, '/s']).catch(() => undefined);
  const values: Record<string, unknown> = {};
  const isKeyItself = (line: string) =>
    line.toLowerCase().endsWith(key.slice(key.indexOf('\\')).toLowerCase());
  let list: string[] | undefined;
  for (const line of (answer?.output ?? '').split(/\r?\n/)) {
    const [, name = '', type, value = ''] = /^ {4}(.+?) {4}(REG_\w+) {4}(.*)$/.exec(line) ?? [];
    if (line.startsWith('HKEY_')) {
      list = isKeyItself(line) ? undefined : [];
      if (list) values[line.slice(line.lastIndexOf('\\') + 1)] = list;
    } else if (list && /^\d+$/.test(name)) list.push(value);
    else if (!list && name) values[name] = type === 'REG_DWORD' ? Number(value) : value;
  }
  return values;
}
