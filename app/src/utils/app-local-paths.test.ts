/*
 * Checks which folders follow from a given root, and that an unusable root throws.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getAppLocalPaths } from './app-local-paths.ts';

test('the local folders lie below the root of the system', () => {
  // Naming the platform makes Windows path rules apply on any host; the blanks around the folder
  // must be trimmed.
  const onWindows = getAppLocalPaths({ platform: 'win32', localAppData: ' C:\\Users\\ana\\AppData\\Local ' });
  assert.equal(
    onWindows.reconPlaybackCache,
    'C:\\Users\\ana\\AppData\\Local\\Kestrune\\cache\\recon-playback',
  );
  assert.equal(getAppLocalPaths({ platform: 'linux', userData: '/home/ana/own' }).logs, '/home/ana/own/logs');
});

test('a root that cannot be told is refused, never guessed', () => {
  // In turn: blank, relative and empty.
  const refused = [
    { platform: 'win32', localAppData: ' ' },
    { platform: 'win32', localAppData: 'AppData\\Local' },
    { platform: 'linux', userData: '' },
  ] as const;
  for (const options of refused) {
    assert.throws(() => getAppLocalPaths(options), { code: 'QEL_LOCAL_APP_DATA_UNAVAILABLE' });
  }
});
