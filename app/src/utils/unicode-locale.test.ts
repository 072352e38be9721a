/*
 * Runs the locale rules on made-up environments and compares the whole result, so a variable
 * changed by mistake fails as well. The first test hides the `locale` program and thus checks the
 * rules on names alone; the second leaves it on PATH, so that names are also held against what is
 * installed.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { onWindows } from '../../../tests/lacking.ts';
import { provideUnicodeLocale } from './unicode-locale.ts';

test('programs get a locale where none is in force, and any other stays', () => {
  const cases: [given: NodeJS.ProcessEnv, added: NodeJS.ProcessEnv, platform?: NodeJS.Platform][] = [
    [{}, { LC_CTYPE: 'C.UTF-8' }],
    [{ LC_ALL: '', LC_CTYPE: '', LANG: 'C' }, { LC_CTYPE: 'C.UTF-8' }],
    [{ LC_CTYPE: 'POSIX', LANG: 'de_DE.UTF-8' }, { LC_CTYPE: 'C.UTF-8' }],
    [{ LC_ALL: 'C', LC_CTYPE: 'de_DE.UTF-8' }, { LC_ALL: 'C.UTF-8' }],
    [{ LC_ALL: 'en_US.UTF-8', LANG: 'C' }, {}],
    [{ LC_CTYPE: 'de_DE', LANG: 'C' }, {}],
    [{ LANG: 'C.UTF-8' }, {}],
    [{}, {}, 'win32'],
  ];
  for (const [given, added, platform = 'linux'] of cases) {
    // With the program not found, `stderr` is null, which counts as no missing locale, so `de_DE`
    // passes here even where it isn't installed.
    const environment = { PATH: '', ...given }; // Without the program that tells whether a locale is installed.
    provideUnicodeLocale(environment, platform);
    assert.deepEqual(environment, { PATH: '', ...given, ...added });
  }
});

test('a locale that is not installed counts as none, whatever it is named for', {
  skip: onWindows && 'Windows has other locales',
}, () => {
  // The names pass the first rule in these rows, so an added LC_ALL can only come from the answer
  // of `locale`.
  const cases: [given: NodeJS.ProcessEnv, added: NodeJS.ProcessEnv][] = [
    [{ LANG: 'xx_XX.UTF-8' }, { LC_ALL: 'C.UTF-8' }],
    [{ LANG: 'xx_XX.UTF-8', LC_CTYPE: 'C.UTF-8' }, { LC_ALL: 'C.UTF-8' }],
    [{ LANG: 'C.UTF-8', LC_TIME: 'xx_XX.UTF-8' }, { LC_ALL: 'C.UTF-8' }],
    [{ LANG: 'C.UTF-8', LC_TIME: 'C' }, {}],
  ];
  const { PATH } = process.env;
  for (const [given, added] of cases) {
    const environment = { PATH, ...given };
    provideUnicodeLocale(environment, 'linux');
    assert.deepEqual(environment, { PATH, ...given, ...added });
  }
});
