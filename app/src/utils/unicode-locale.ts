import { spawnSync } from 'node:child_process';

/**
 * Gives the programs that this process starts a locale where none is set, as in a container, or where one is named that
 * isn't installed, as over SSH. Otherwise the browser couldn't tell where a file lies whose path has an "ü".
 */
export function provideUnicodeLocale(
  environment: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
): void {
  if (platform !== 'linux') return;
  const { LC_ALL, LC_CTYPE, LANG } = environment;
  if (/^(C|POSIX)?$/.test(LC_ALL || LC_CTYPE || LANG || '')) {
    // LC_CTYPE leaves the user's other settings alone, but LC_ALL would override it.
    environment[LC_ALL ? 'LC_ALL' : 'LC_CTYPE'] = 'C.UTF-8';
  }
  if (namesMissingLocale(environment)) environment.LC_ALL = 'C.UTF-8';
}

/** If a single category names a locale that isn't installed, the C library applies none of them. */
function namesMissingLocale(environment: NodeJS.ProcessEnv): boolean {
  const { stderr } = spawnSync('locale', ['charmap'], { env: environment, encoding: 'utf8' });
  return Boolean(stderr?.includes('LC_ALL')); // "Cannot set LC_ALL to default locale", in the user's language.
}
