import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

const CHANGES = [
  'fsyncSync',
  'linkSync',
  'mkdirSync',
  'renameSync',
  'rmdirSync',
  'rmSync',
  'unlinkSync',
] as const;

export const die = () => process.kill(process.pid, 'SIGKILL');

/** Kills this process right before its n-th disk write, counted from now. */
export function killAtChange(moment: number): void {
  let changes = 0;
  for (const name of CHANGES) {
    const change = fs[name] as (...given: unknown[]) => unknown;
    const counted = (...given: unknown[]) => {
      if (++changes === moment) die();
      return change(...given);
    };
    Object.assign(fs, { [name]: counted });
  }
  syncBuiltinESMExports();
}
