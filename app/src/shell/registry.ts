import { getWindowsSystemBinary } from '../utils/windows-system.ts';
import { type RunProgram, runPowerShell, runProgram } from './run-program.ts';

/** Every user has this key: if reg.exe can't read it, a policy forbids reg.exe. */
const ALWAYS_THERE = 'HKCU\\Environment';

/** Prints what `reg query KEY /s` does. Fails for a key that isn't there. */
const READ_KEY_SCRIPT = `
$ErrorActionPreference = 'Stop'
foreach ($key in @(Get-Item $env:KESTRUNE_KEY) + @(Get-ChildItem $env:KESTRUNE_KEY -Recurse)) {
  $key.Name
  foreach ($name in $key.Property) {
    '    {0}    REG_SZ    {1}' -f $name, (Get-ItemPropertyValue -LiteralPath $key.PSPath -Name $name)
  }
}
`;

/**
 * The values of a key of Windows' registry. A key below it whose values are numbered becomes a list. Returns an empty
 * record if there is no such key. Rejects if the system lets no program read the registry.
 */
export async function readRegistry(
  key: string,
  run: RunProgram = runProgram,
): Promise<Readonly<Record<string, unknown>>> {
  const values: Record<string, unknown> = {};
  const isKeyItself = (line: string) =>
    line.toLowerCase().endsWith(key.slice(key.indexOf('\\')).toLowerCase());
  let list: string[] | undefined;
  for (const line of (await queryRegistry(key, run)).split(/\r?\n/)) {
    const [, name = '', type, value = ''] = /^ {4}(.+?) {4}(REG_\w+) {4}(.*)$/.exec(line) ?? [];
    if (line.startsWith('HKEY_')) {
      list = isKeyItself(line) ? undefined : [];
      if (list) values[line.slice(line.lastIndexOf('\\') + 1)] = list;
    } else if (list && /^\d+$/.test(name)) list.push(value);
    else if (!list && name) values[name] = type === 'REG_DWORD' ? Number(value) : value;
  }
  return values;
}

async function queryRegistry(key: string, run: RunProgram): Promise<string> {
  const ask = (what: string) =>
    run(getWindowsSystemBinary('reg'), ['query', what, '/s']).catch(() => ({ code: 1, output: '' }));
  const { code, output } = await ask(key);
  if (code === 0 || (await ask(ALWAYS_THERE)).code === 0) return output;
  const environment = { KESTRUNE_KEY: key.replace('\\', ':\\') }; // As PowerShell names it.
  return (await runPowerShell(run, READ_KEY_SCRIPT, { environment })).output;
}
