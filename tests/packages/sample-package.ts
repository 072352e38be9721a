/** Small packages for the tests of verification, whole or damaged. */
import { execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { archiveOf, type Entry } from '../../app/src/utils/files/archives/test-archive.ts';
import { newFolder } from '../open-app.ts';

export const PASSWORD = 'correct horse battery';
export const MANIFEST = 'Manifest/manifest.json';
export const CLIP = 'Files/Gate camera.mp4';
export const ACCENTED = 'Files/Протокол Έκθεση 証拠 تقرير.txt';

export const sha256 = (data: Buffer): string => createHash('sha256').update(data).digest('hex');
/**
 * Method 0 stores the clip as it is and 8 deflates the others, so that an archive of these entries
 * covers both ways of reading.
 */
export const fileOf = (name: string, text = `content of ${name}`): Entry => ({
  name,
  data: Buffer.from(text),
  method: name.endsWith('.mp4') ? 0 : 8,
  flags: 0x800, // The name is UTF-8.
});

/**
 * Gives the manifest's record of a file. The clip's 32 bytes of text, for example, become `Gate
 * camera.mp4` with `sizeBytes` 32 and the hash of those bytes.
 */
export const declare = ({ name, data = Buffer.alloc(0) }: Entry) => ({
  filename: name.split('/').at(-1),
  relativePath: name,
  sizeBytes: data.length,
  sha256: sha256(data),
});

/**
 * `Files/manifest.json` shares its base name with the real manifest, so a lookup by base name
 * alone would confuse them. The empty file has size 0 but still a hash.
 */
const EVIDENCE = [
  fileOf('Files/manifest.json'),
  fileOf(CLIP),
  fileOf(ACCENTED),
  fileOf('Files/empty.txt', ''),
];
const REPORT = fileOf('C-26-0042_Incident_Report.pdf');
const NOTICE = fileOf('Integrity_Notice.json');

/** Six declared files and, last, their manifest. `clip` and `fields` override parts of the manifest. */
export function samplePackage(clip: object = {}, fields: object = {}): Entry[] {
  // The overrides are spread last and therefore win: `clip` can replace even the clip's size and
  // hash, and `fields` can replace whole lists or add new ones such as `mapFiles`.
  const manifest = {
    exportedAt: '2026-09-05T12:05:09.000Z',
    exportedBy: 'Ada Lovelace',
    case: { caseNo: 'C-26-0042', title: 'Warehouse burglary, Harbour Road 18', investigator: 'Sara Lee' },
    files: EVIDENCE.map((file) => ({
      ...declare(file),
      ...(file.name === CLIP && { originalName: 'DSC_0042.MP4', ...clip }),
    })),
    auxiliaryFiles: [{ ...declare(NOTICE), type: 'integrity_notice' }],
    reportPdf: declare(REPORT),
    ...fields,
  };
  // Tests take the manifest with `at(-1)` or cut it off with `slice(0, -1)`, so it must stay at
  // the end.
  return [...EVIDENCE, REPORT, NOTICE, fileOf(MANIFEST, JSON.stringify(manifest))];
}

/** The sample package with one file replaced by these, or by none. */
export const replacing = (name: string, ...others: Entry[]): Entry[] =>
  samplePackage().flatMap((file) => (file.name === name ? others : file));

/**
 * A buffer is written unchanged, which allows content that is no valid archive.
 */
export function writeZip(content: readonly Entry[] | Buffer): string {
  const path = join(newFolder('package'), 'C-26-0042_Export.zip');
  writeFileSync(path, Buffer.isBuffer(content) ? content : archiveOf(content));
  return path;
}

export function writeFolder(files: readonly Entry[]): string {
  const folder = join(newFolder('package'), 'C-26-0042_Export');
  for (const { name, data = '' } of files) {
    mkdirSync(dirname(join(folder, name)), { recursive: true });
    writeFileSync(join(folder, name), data);
  }
  return folder;
}

/** Written by 7-Zip, in the profile that Kestrune writes. */
export function writeEncryptedZip(files: readonly Entry[]): string {
  const cwd = writeFolder(files);
  // Adding `.` from inside the folder keeps the folder's own name out of the entry paths, which
  // must equal the manifest's `relativePath`. The archive is written beside the folder, so it does
  // not take itself in. `-mx=0` stores without compression, and a failing `7z` throws.
  execFileSync('7z', ['a', '-tzip', '-mem=AES256', '-mx=0', `-p${PASSWORD}`, `${cwd}.zip`, '.'], {
    cwd,
    env: { ...process.env, LC_ALL: 'C.UTF-8' },
  });
  return `${cwd}.zip`;
}
