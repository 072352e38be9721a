/**
 * Where no locale is set, as in a container, gives one to the programs that this process starts. Otherwise the browser
 * couldn't tell where a file lies whose path has an "ü".
 */
export function provideUnicodeLocale(
  environment: NodeJS.ProcessEnv = process.env,
  platform: NodeJS.Platform = process.platform,
): void {
  const { LC_ALL, LC_CTYPE, LANG } = environment;
  if (platform !== 'linux' || !/^(C|POSIX)?$/.test(LC_ALL || LC_CTYPE || LANG || '')) return;
  // LC_CTYPE leaves the user's other settings alone, but LC_ALL would override it.
  environment[LC_ALL ? 'LC_ALL' : 'LC_CTYPE'] = 'C.UTF-8';
}
