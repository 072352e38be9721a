import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { type BuildOptions, build } from 'esbuild';
import { builtFile } from '../app/src/utils/build-folder.ts';

/**
 * Builds a program for a test that needs a process of its own, one that it can kill. Its imports are seen from the
 * project's folder, and it stands among the application's own programs. Answers its path.
 */
export async function buildProgram(
  name: string,
  source: string,
  options: BuildOptions = {},
): Promise<string> {
  let project = dirname(builtFile());
  while (!existsSync(join(project, 'package.json'))) project = dirname(project);
  const outfile = builtFile(`${name}.js`);
  await build({
    stdin: { contents: source, resolveDir: project, loader: 'ts' },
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
