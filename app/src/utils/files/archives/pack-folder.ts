import { readdirSync } from 'node:fs';
import { POWERSHELL_ARGS } from '../../../shell/run-program.ts';
import { getWindowsSystemBinary } from '../../windows-system.ts';
import type { FileJobs } from '../jobs/job-types.ts';
import type { Command, RunCommand } from './run-command.ts';

type ArchiveMethod = FileJobs['zipDirectory']['result']['archiveMethod'];

export interface Packing {
  readonly sourceDir: string;
  /** An empty file; `file` is its open descriptor. */
  readonly archivePath: string;
  readonly file: number;
  /** Whether to store without compression: video and pictures don't shrink. */
  readonly isStored: boolean;
}

/** A Windows command line holds at most 32,767 characters. */
const MAX_NAME_CHARACTERS = 16_000;

/** Packs a folder's contents into a ZIP file with the system's own programs. */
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
  await run(powershell(packing)); // If tar failed because of a cancel, `run` throws here.
  return 'powershell-dotnet-fallback';
}

const succeeds = (work: Promise<void>): Promise<boolean> =>
  work.then(
    () => true,
    () => false,
  );

/** Writes to the open descriptor: given a file name, zip leaves a temporary file behind when it is killed. */
const zip = ({ sourceDir, file, isStored }: Packing): Command => ({
  program: 'zip',
  args: ['-q', '-r', '-y', ...(isStored ? ['-0'] : []), '-', '.'],
  folder: sourceDir,
  output: file,
});

/** Returns null for names that tar would misread, as an option for instance. */
function windowsTar({ sourceDir, archivePath, isStored }: Packing, names: readonly string[]): Command | null {
  if (names.some((name) => /^[-@]|[\r\n]/.test(name))) return null;
  const command = {
    program: getWindowsSystemBinary('tar'),
    args: [
      ...['-cf', archivePath, '--format', 'zip'],
      // Without `hdrcharset`, tar writes names in the OEM code page.
      ...['--options', `${isStored ? 'zip:compression=store,' : ''}zip:hdrcharset=UTF-8`],
      ...['-C', sourceDir],
    ],
  };
  const characters = names.reduce((total, name) => total + name.length + 3, 0);
  if (characters <= MAX_NAME_CHARACTERS) return { ...command, args: [...command.args, '--', ...names] };
  // tar reads a name list in the system's code page, so only ASCII names are safe there.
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
