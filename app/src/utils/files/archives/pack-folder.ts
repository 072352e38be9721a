import { readdirSync } from 'node:fs';
import { POWERSHELL_ARGS } from '../../../shell/run-program.ts';
import { getWindowsSystemBinary } from '../../windows-system.ts';
import type { FileJobs } from '../jobs/job-types.ts';
import type { Command, RunCommand } from './run-command.ts';

type ArchiveMethod = FileJobs['zipDirectory']['result']['archiveMethod'];

export interface Packing {
  readonly sourceDir: string;
  /** An empty file, open under `file`. */
  readonly archivePath: string;
  readonly file: number;
  /** Whether every file stays as it is: films and pictures don't shrink. */
  readonly isStored: boolean;
}

/** Windows takes 32,767 characters a command. */
const MOST_NAME_CHARACTERS = 16_000;

/** Packs what a folder holds into a ZIP file, by the programs that the system brings. */
export async function packFolder(
  packing: Packing,
  run: RunCommand,
  platform = process.platform,
): Promise<ArchiveMethod> {
  if (platform !== 'win32') {
    await run(zip(packing));
    return 'zip-cli';
  }
  const tar = windowsTar(packing, readdirSync(packing.sourceDir));
  if (packing.isStored) {
    if (!tar) throw new Error('Windows ZIP Store support is unavailable for this export package.');
    await run(tar);
    return 'windows-tar-store';
  }
  if (tar && (await succeeds(run(tar)))) return 'windows-tar';
  await run(powershell(packing)); // Refuses after a cancel, whatever tar said to it.
  return 'powershell-dotnet-fallback';
}

const succeeds = (work: Promise<void>): Promise<boolean> =>
  work.then(
    () => true,
    () => false,
  );

/** It writes to the open file: given a name, it would leave a second, unfinished file when it is stopped. */
const zip = ({ sourceDir, file, isStored }: Packing): Command => ({
  program: 'zip',
  args: ['-q', '-r', '-y', ...(isStored ? ['-0'] : []), '-', '.'],
  folder: sourceDir,
  output: file,
});

/** Null when tar can't be told these names: it would take them for something else. */
function windowsTar({ sourceDir, archivePath, isStored }: Packing, names: readonly string[]): Command | null {
  if (names.some((name) => /^[-@]|[\r\n]/.test(name))) return null;
  const command = {
    program: getWindowsSystemBinary('tar'),
    args: [
      ...['-cf', archivePath, '--format', 'zip'],
      // Without the second option, names are written in the code page of old consoles.
      ...['--options', `${isStored ? 'zip:compression=store,' : ''}zip:hdrcharset=UTF-8`],
      ...['-C', sourceDir],
    ],
  };
  const characters = names.reduce((total, name) => total + name.length + 3, 0);
  if (characters <= MOST_NAME_CHARACTERS) return { ...command, args: [...command.args, '--', ...names] };
  // It reads a list in the system's own code page: only these characters are the same in all.
  if (!names.every((name) => /^[ -~]*$/.test(name))) return null;
  return { ...command, args: [...command.args, '-T', '-'], input: names.join('\n') };
}

const powershell = ({ sourceDir, archivePath }: Packing): Command => ({
  program: getWindowsSystemBinary('powershell'),
  args: [...POWERSHELL_ARGS, SCRIPT],
  environment: { KESTRUNE_SOURCE: sourceDir, KESTRUNE_ARCHIVE: archivePath },
});

const SCRIPT = `
$ErrorActionPreference = 'Stop'
Add-Type -AssemblyName System.IO.Compression, System.IO.Compression.FileSystem
$source = (Get-Item -LiteralPath $env:KESTRUNE_SOURCE -Force).FullName.TrimEnd('\\') + '\\'
$file = [System.IO.File]::Open($env:KESTRUNE_ARCHIVE, 'Create', 'Write', 'ReadWrite')
$archive = New-Object System.IO.Compression.ZipArchive($file, 'Create')
foreach ($item in Get-ChildItem -LiteralPath $source -Recurse -Force) {
  $name = $item.FullName.Substring($source.Length).Replace('\\', '/')
  if ($item.PSIsContainer) {
    $archive.CreateEntry($name + '/')
  } else {
    [System.IO.Compression.ZipFileExtensions]::CreateEntryFromFile($archive, $item.FullName, $name, 'Optimal')
  }
}
$archive.Dispose()
`;
