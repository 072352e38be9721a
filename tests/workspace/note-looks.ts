/**
 * Loaded with `--import`, also by each worker. Notes in `LOOKS_FILE` whoever hands a path on `fs-server` to the file
 * system, however short the look.
 */
import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

const { appendFileSync } = fs;
const SERVER = /[\\/]fs-server[\\/]/;
type Call = (...given: unknown[]) => unknown;

function watched(name: string, call: Call): Call {
  const watching = (...given: unknown[]) => {
    const path = given.slice(0, 2).find((one) => typeof one === 'string' && SERVER.test(one));
    const callers = path && new Error().stack?.split('\n').slice(2, 5).join('');
    if (path) appendFileSync(process.env.LOOKS_FILE ?? '', `${name} ${path} ${callers}\n`);
    return call(...given);
  };
  return Object.assign(watching, call);
}

for (const functions of [fs, fs.promises] as unknown as Record<string, Call>[]) {
  for (const [name, call] of Object.entries(functions)) {
    const takesPath = typeof call === 'function' && /^[a-z]/.test(name) && !/^(append|write)/.test(name);
    if (takesPath) functions[name] = watched(name, call);
  }
}
for (const name of ['realpath', 'realpathSync'] as const) {
  Object.assign(fs[name], { native: watched(name, fs[name].native as Call) });
}
syncBuiltinESMExports();
