import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type BuildOptions, build } from 'esbuild';
import { builtFile } from '../app/src/utils/build-folder.ts';

/** The checkout that this test was built from. */
export function projectFolder(): string {
  let folder = dirname(builtFile());
  while (!existsSync(join(folder, 'package.json'))) folder = dirname(folder);
  return folder;
}

/**
 * Bundles a program that a test runs, and may kill, as a child process. Its imports are relative to the project's
 * folder. Returns its path in the build folder.
 */
export async function buildProgram(
  name: string,
  source: string,
  options: BuildOptions = {},
): Promise<string> {
  const outfile = builtFile(`${name}.js`);
  await build({
    stdin: { contents: source, resolveDir: projectFolder(), loader: 'ts' },
    outfile,
    bundle: true,
    platform: 'node',
    target: 'node20',
    format: 'esm',
    packages: 'external',
    logLevel: 'warning',
    ...options,
  });
  return outfile;
}
