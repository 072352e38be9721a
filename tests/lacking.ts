import { spawnSync } from 'node:child_process';
import fs, { lstatSync, mkdtempSync, symlinkSync } from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { getFfmpegPath } from '../app/src/media/ffmpeg-path.ts';
import { processStartedAt } from '../app/src/utils/process-identity.ts';

function canLink(type: 'file' | 'junction'): boolean {
  const folder = mkdtempSync(join(tmpdir(), 'link-'));
  const link = join(folder, 'link');
  try {
    symlinkSync(type === 'file' ? process.execPath : folder, link, type);
    return lstatSync(link).isSymbolicLink(); // Wine may report success and create nothing.
  } catch {
    return false;
  }
}

/**
 * What a test may need and this computer may lack, for a test's `skip` option: the reason, or false if it is there.
 * Windows lets everyone link to a folder as a `junction`, but only some users link to a file. Wine knows no links.
 */
export const noFolderLinks = !canLink('junction') && 'links to folders can’t be made here';
export const noFileLinks = !canLink('file') && 'links to files can’t be made here';
export const noFfmpeg = !getFfmpegPath() && 'FFmpeg isn’t installed here';
export const onWindows = process.platform === 'win32';
export const underWine = onWindows && 'WINEPREFIX' in process.env;
export const noArchivers =
  !!spawnSync('7z', { stdio: 'ignore' }).error && 'zip, unzip and 7z aren’t installed here';
/** A function, because Windows takes half a second to answer. */
export const noProcessTimes = () =>
  onWindows && !processStartedAt(process.pid) && 'PowerShell doesn’t tell here when a process started';

/** Until the test ends, the application doesn't find FFmpeg. */
export function hideFfmpeg(t: TestContext): void {
  const { existsSync } = fs;
  const { mock } = t.mock.method(
    fs,
    'existsSync',
    (path: fs.PathLike) => !/ff(mpeg|probe)(\.exe)?$/.test(`${path}`) && existsSync(path),
  );
  syncBuiltinESMExports();
  t.after(() => [mock.restore(), syncBuiltinESMExports()]);
}
