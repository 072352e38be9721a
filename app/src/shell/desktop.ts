import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import { codeOf, QelError } from '../shared/errors.ts';
import { FRONT_WINDOW } from './foreground.ts';
import { type RunProgram, runPowerShell, runProgram } from './run-program.ts';

export interface DesktopOptions {
  readonly platform?: NodeJS.Platform;
  readonly run?: RunProgram;
}

/** Opens a file with its default program. */
export async function openPath(
  path: string,
  { platform = process.platform, run = runProgram }: DesktopOptions = {},
): Promise<void> {
  assertExists(path);
  const isOpen = platform === 'win32' ? await succeeds(run, OPEN_SCRIPT, path) : await openWithHandler(path);
  if (!isOpen) throw new QelError('FILE_NOT_OPENED', 'The system found no program that opens this file.');
}

/** Shows a file selected in the file manager. */
export async function revealPath(
  path: string,
  { platform = process.platform, run = runProgram }: DesktopOptions = {},
): Promise<void> {
  assertExists(path);
  const isShown =
    platform === 'win32'
      ? await succeeds(run, REVEAL_SCRIPT, path)
      : (await selectInFileManager(run, path)) || (await openWithHandler(dirname(path)));
  if (!isShown) throw new QelError('FILE_NOT_SHOWN', 'The system could not open its file manager.');
}

/** For a missing file, Explorer would open some other folder and report success. */
function assertExists(path: string): void {
  if (!existsSync(path)) throw new QelError('FILE_MISSING', 'The file no longer exists at its place.');
}

const OPEN_SCRIPT = `
$ErrorActionPreference = 'Stop'
${FRONT_WINDOW}
$file = New-Object Diagnostics.ProcessStartInfo -Property @{ FileName = $env:KESTRUNE_PATH; UseShellExecute = $true }
[void][Diagnostics.Process]::Start($file)
`;
/** Explorer needs the quotes around the path only, not around the whole argument. */
const REVEAL_SCRIPT = `
$ErrorActionPreference = 'Stop'
${FRONT_WINDOW}
[void][Diagnostics.Process]::Start($env:SystemRoot + '\\explorer.exe', '/select,"' + $env:KESTRUNE_PATH + '"')
`;

const succeeds = async (run: RunProgram, script: string, path: string): Promise<boolean> =>
  (await runPowerShell(run, script, { environment: { KESTRUNE_PATH: path } })).code === 0;

async function selectInFileManager(run: RunProgram, path: string): Promise<boolean> {
  const manager = 'org.freedesktop.FileManager1';
  const call = [
    'call',
    '--session',
    '--timeout=5',
    `--dest=${manager}`,
    '--object-path=/org/freedesktop/FileManager1',
  ];
  const what = [`--method=${manager}.ShowItems`, JSON.stringify([pathToFileURL(path).href]), '""'];
  try {
    return (await run('gdbus', [...call, ...what])).code === 0;
  } catch (error) {
    if (codeOf(error) === 'ENOENT') return false;
    throw error;
  }
}

const HANDLER_TIMEOUT_MS = 5000;

/** Some handlers exit at once and others only when their window closes, so one that still runs counts as a success. */
async function openWithHandler(path: string): Promise<boolean> {
  const handler = spawn('xdg-open', [path], { detached: true, stdio: 'ignore' });
  try {
    const [code] = await once(handler, 'exit', { signal: AbortSignal.timeout(HANDLER_TIMEOUT_MS) });
    return code === 0;
  } catch (error) {
    return codeOf(error) === 'ABORT_ERR';
  } finally {
    handler.unref();
  }
}
