/*
 * Runs a table of damaged sample packages through two verifiers, the host's function and the
 * standalone page, and matches what each one says. Both get the package as a ZIP, and the page
 * also gets it as an extracted folder unless the case rules that out or is given as finished
 * archive bytes. One browser page serves the whole table, and its requests are gathered to show
 * that it fetches nothing. Two more tests call the host alone, for encrypted packages and for
 * progress with cancelling.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { test } from 'node:test';
import { verifyZipPackageContents } from '../../app/src/ipc/packages/verify-package-zip.ts';
import {
  type VerificationProgress,
  verificationVerdict,
} from '../../app/src/shared/packages/verification.ts';
import { archiveOf, type Entry, writeEntry } from '../../app/src/utils/files/archives/test-archive.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { inBothThemes } from '../pictures.ts';
import {
  ACCENTED,
  CLIP,
  declare,
  fileOf,
  MANIFEST,
  PASSWORD,
  replacing,
  samplePackage,
  writeEncryptedZip,
  writeFolder,
  writeZip,
} from './sample-package.ts';
import { openVerifierPage, verifyInPage } from './verifier-page.ts';

/**
 * One case of the table. A Buffer is a finished archive that can't be written out as single files,
 * so such a case has no folder check.
 */
interface Damage {
  readonly files: readonly Entry[] | Buffer;
  readonly host: RegExp;
  /** Defaults to what the host says. */
  readonly page?: RegExp;
  /** What the page says of the extracted package, if that differs from the ZIP. Null where no folder can be so. */
  readonly folder?: RegExp | null;
}

/**
 * The count leaves out the manifest itself: the progress test packs 400 files and a manifest, and
 * its verdict speaks of 400. Anchored at both ends, the pattern also fails on a verdict that names
 * a further problem.
 */
const INTACT = /^All 6 files verified intact$/;
const MODIFIED = /^NOT VERIFIED: 1 file modified$/;
const UNCHECKED = /^NOT VERIFIED: 1 file could not be checked$/;
/**
 * The host refuses such a ZIP outright, while the page finishes its pass and counts the file as
 * unlisted. Cases with an extra file therefore often give the two different patterns.
 */
const UNDECLARED = /^ZIP contains 1 file\(s\) that are not declared/;
const UNLISTED = /^NOT VERIFIED: 1 file not listed in the manifest$/;
const clip = fileOf(CLIP);
/**
 * NFD splits an accented letter into its base letter and a combining mark, so é becomes e and
 * U+0301. The name looks the same but has other bytes, and a verifier that compares names byte by
 * byte would miss the file.
 */
const decomposed = (file: Entry): Entry => ({ ...file, name: file.name.normalize('NFD') });
const underTopFolder = samplePackage().map((file) => ({ ...file, name: `Pkg/${file.name}` }));

/**
 * This pattern and the next have no start anchor, since the page may put words such as "Could not
 * read ZIP:" in front of the same message.
 */
const HIDDEN = /ZIP may hold a file that its directory leaves out\./;
const WRONG_DIRECTORY = /ZIP central directory size does not match its entries\.$/;

/** The sample package and one more file, which the end record doesn't count. */
function withUncountedFile({ lowersSize = false } = {}): Buffer {
  // The directory holds a record for each file, x included, but the end record's count is one too
  // low. A reader that trusts the count would stop before x.
  const bytes = archiveOf([...samplePackage(), fileOf('x')], { count: samplePackage().length });
  // A ZIP end record without a comment is 22 bytes long and keeps the directory size at offset 12,
  // which is 10 bytes before the end of the archive.
  const sizeField = bytes.length - 10;
  // A directory record has 46 fixed bytes followed by its name, so the one for x takes 47. This
  // holds only while the record has no extra field or comment.
  const lastRecordLength = 46 + 'x'.length;
  // With the size lowered by those 47 bytes, count and size agree with each other again, and only
  // the stretch left between the directory and the end record gives the added file away.
  if (lowersSize) bytes.writeUInt32LE(bytes.readUInt32LE(sizeField) - lastRecordLength, sizeField);
  return bytes;
}

/**
 * Each key becomes the name of a subtest. A case with only a host pattern expects the same words
 * from the page, for the ZIP and for the folder. A folder of null marks damage that lives in the
 * ZIP structure, such as a false local header or an unknown compression method, and is lost on
 * extraction. Where the verifiers differ, both patterns are given: an upper-case hash counts as
 * modified for the host but as intact for the page.
 */
const DAMAGES: Readonly<Record<string, Damage>> = {
  'nothing wrong': { files: samplePackage(), host: INTACT },
  'a top folder': { files: [fileOf('Pkg/', ''), ...underTopFolder], host: INTACT, folder: null },
  'a file beside the top folder': {
    files: [fileOf('x'), ...underTopFolder],
    host: UNDECLARED,
    page: UNLISTED,
  },
  'a name in other letter case': {
    files: replacing(CLIP, { ...clip, name: CLIP.toUpperCase() }),
    host: INTACT,
  },
  'names as a Mac stores them': { files: samplePackage().map(decomposed), host: INTACT },
  'no declared size': { files: samplePackage({ sizeBytes: undefined }), host: INTACT },
  'a changed byte': { files: replacing(CLIP, fileOf(CLIP, `Content of ${CLIP}`)), host: MODIFIED },
  'a wrong declared size': { files: samplePackage({ sizeBytes: 1 }), host: MODIFIED },
  'a manifest that brings its own outcome': {
    files: samplePackage({ sha256: '0'.repeat(64), match: true, status: 'INTACT' }),
    host: MODIFIED,
  },
  'a missing file': { files: replacing(CLIP), host: /^NOT VERIFIED: 1 file missing from package$/ },
  "a package's manifest among the evidence": {
    files: [
      fileOf(`Files/${MANIFEST}`),
      ...samplePackage({}, { mapFiles: [declare(fileOf(`Files/${MANIFEST}`))] }),
    ],
    host: /^All 7 files/,
  },
  'what file managers leave in a folder': {
    files: [
      ...['.DS_Store', 'Files/Thumbs.db', 'Files/desktop.ini'].map((name) => fileOf(name)),
      ...samplePackage(),
    ],
    host: INTACT,
  },
  'a changed evidence file of such a name': {
    files: [
      fileOf('Files/Thumbs.db', 'changed'),
      ...samplePackage({}, { mapFiles: [declare(fileOf('Files/Thumbs.db'))] }),
    ],
    host: MODIFIED,
  },
  'a file of a similar name': {
    files: [...samplePackage(), fileOf('Files/Thumbs.db.exe')],
    host: UNDECLARED,
    page: UNLISTED,
  },
  'a renamed file': {
    files: replacing(CLIP, { ...clip, name: 'Files/other.mp4' }),
    host: UNDECLARED,
    page: /^NOT VERIFIED: 1 file missing from package, 1 file not listed in the manifest$/,
  },
  'a file renamed only in its local header': {
    files: replacing(CLIP, { ...clip, ownName: 'Files/other.mp4' }),
    host: UNCHECKED,
    page: /Invalid ZIP local header for Files\/Gate camera.mp4\./,
    folder: null,
  },
  'a file behind a lowered entry count': { files: withUncountedFile(), host: WRONG_DIRECTORY },
  'a file behind a lowered entry count and directory size': {
    files: withUncountedFile({ lowersSize: true }),
    host: WRONG_DIRECTORY,
  },
  'a file that the directory leaves out': {
    files: replacing(CLIP, { ...fileOf('x.exe', ''), isHidden: true }, clip),
    host: HIDDEN,
    folder: UNLISTED,
  },
  'such a file behind the listed ones': {
    files: [...samplePackage(), { ...fileOf('x.exe'), isHidden: true }],
    host: HIDDEN,
    folder: null,
  },
  'a file hidden behind the compressed data of another': {
    files: replacing(CLIP, { ...clip, method: 8, tail: writeEntry(fileOf('x.exe'), 0).bytes }),
    host: UNCHECKED,
    page: /^Verification failed: /,
    folder: null,
  },
  'a long extra area in a local header': {
    files: replacing(CLIP, { ...clip, extra: Buffer.from([0, 0, 60, 0, ...Array(60).fill(0)]) }),
    host: INTACT,
    folder: null,
  },
  'a doubled file': {
    files: replacing(CLIP, clip, fileOf(CLIP.toLowerCase())),
    host: /^Duplicate ZIP entry path/,
    page: /Could not read ZIP: ZIP contains duplicate entry paths\./,
    folder: UNLISTED,
  },
  'a name stored in both ways': {
    files: [...samplePackage(), decomposed(fileOf(ACCENTED))],
    host: /^Duplicate ZIP entry path/,
    page: /Could not read ZIP: ZIP contains duplicate entry paths\./,
    folder: UNLISTED,
  },
  'an upper-case hash': {
    files: samplePackage({ sha256: declare(clip).sha256.toUpperCase() }),
    host: MODIFIED,
    page: INTACT,
  },
  'an empty hash': {
    files: samplePackage({ sha256: ' ' }),
    host: UNCHECKED,
    page: /digital manifest entry Files\/Gate camera.mp4 has a missing or invalid SHA-256\./,
  },
  'an unsafe declared path': {
    files: samplePackage({ relativePath: '../x' }),
    host: /^Unsafe ZIP entry path: \.\.\/x$/,
    page: /digital manifest entry 2 is missing a relative path or uses an unsafe path\./,
  },
  'a text as declaration': {
    files: samplePackage({}, { cocFiles: ['x'] }),
    host: /^manifest.json contains an invalid coc_pdf declaration\.$/,
    page: /coc_pdf manifest entry 1 is missing/,
  },
  'a group that is no list': { files: samplePackage({}, { cocFiles: {} }), host: /cocFiles is not a list/ },
  'no manifest': {
    files: [clip],
    host: /^No Manifest\/manifest.json found inside the ZIP\./,
    page: /No manifest found in/,
  },
  'an empty manifest': {
    files: [fileOf(MANIFEST, 'null')],
    host: /contains no file (hash )?entries to verify/,
  },
  'a malformed manifest': {
    files: replacing(MANIFEST, fileOf(MANIFEST, '{')),
    host: /manifest.json is not valid JSON: /,
  },
  'a huge manifest': {
    files: [fileOf(MANIFEST, ' '.repeat(8 * 1024 ** 2 + 1))],
    host: /^ZIP entry expands beyond its declared size/,
    page: /manifest.json exceeds the supported size limit\./,
  },
  'an unknown compression': {
    files: replacing(CLIP, { ...clip, method: 12 }),
    host: UNCHECKED,
    page: /Unsupported compression method 12\./,
    folder: null,
  },
  'an unsafe entry': { files: [fileOf('a/../b')], host: /unsafe (ZIP )?entry path/i, folder: null },
  'a truncated archive': {
    files: archiveOf(samplePackage()).subarray(0, -30),
    host: /^Not a valid ZIP file \(EOCD not found\)\.$/,
    page: /Could not read ZIP: Not a valid ZIP file \(EOCD not found\)\./,
  },
};

/**
 * Brings both outcomes down to one string that a pattern can match. A result that is ok only means
 * that the pass was completed, so a modified file still arrives through the verdict's label. A
 * refusal or a cancel arrives as the reason.
 */
async function verifyInHost(...given: Parameters<typeof verifyZipPackageContents>): Promise<string> {
  const result = await verifyZipPackageContents(...given);
  return result.ok ? verificationVerdict(result.results, true).label : result.reason;
}

test('the host and the standalone page say what is wrong with a package', async (t) => {
  const page = await openVerifierPage(t);
  const requests: string[] = [];
  // Listens before the first case, so that the check after the table covers every package given to
  // the page.
  page.on('request', (request) => requests.push(request.url()));
  for (const [name, damage] of Object.entries(DAMAGES)) {
    // The defaults run in a chain: page falls back to host, and folder to page. They apply only to
    // undefined, so a folder of null stays null and skips the folder check below.
    const { files, host, page: inPage = host, folder = inPage } = damage;
    await t.test(name, async () => {
      const zip = writeZip(files);
      assert.match(await verifyInHost(zip), host);
      assert.match(await verifyInPage(page, zip), inPage);
      if (folder && !Buffer.isBuffer(files))
        assert.match(await verifyInPage(page, writeFolder(files)), folder);
    });
  }

  await t.test('ZIP64 and AES', async () => {
    const cwd = writeFolder(samplePackage());
    // The option -fz forces ZIP64 records even for small files. Running inside the folder keeps
    // the names relative to the package root, and the archive is written beside the folder so that
    // it can't take itself in.
    execFileSync('zip', ['-qr', '-fz', `${cwd}.zip`, '.'], { cwd });
    assert.match(await verifyInHost(`${cwd}.zip`), INTACT);
    assert.match(await verifyInPage(page, `${cwd}.zip`), INTACT);
    // The page doesn't decrypt: an encrypted package gets a refusal that says so, while the host
    // can check it with the password, as the next test shows.
    const refusal = await verifyInPage(page, writeEncryptedZip(samplePackage()));
    assert.match(refusal, /^Verification failed: This QEL export ZIP is AES-256 encrypted\./);
  });
  // Loads of data: URLs stay within the page, so they are left out. Any other request during the
  // cases above would show up in this list.
  assert.deepEqual(
    requests.filter((url) => !url.startsWith('data:')),
    [],
  );

  await t.test('names are shown as text, and at most 50 undeclared files are listed', async () => {
    // The names are numbered from 0 to 52, so the fiftieth is number 49 and 53 - 50 = 3 are left
    // for the closing line. U+202E reverses the text after it and could disguise the .exe ending,
    // so the page must spell it out.
    const extras = Array.from({ length: 53 }, (_none, number) => fileOf(`<b>${number}\u202Efdp.exe`));
    await verifyInPage(page, writeZip([...samplePackage(), ...extras]));
    // Had the page parsed the names as HTML, the <b> would have become an element and be gone from
    // textContent.
    const text = await page.$eval('.files', ({ textContent }) => textContent ?? '');
    assert.match(
      text,
      /^Unexpected Files \(53\).*<b>49\[U\+202E\]fdp.exeand 3 more files not listed in the manifest$/,
    );
    await inBothThemes(page, async () => assert.deepEqual(await findFlaws(page), []));
  });
});

test('the host checks an encrypted package only with its password, and only if it is authentic', async () => {
  const zip = writeEncryptedZip(samplePackage());
  const password = PASSWORD;
  const bytes = readFileSync(zip);
  // The name is readable in the archive although the content is encrypted. Its first occurrence
  // leads to a position 35 bytes past its end, which lies in the encrypted data.
  const inCiphertext = bytes.indexOf(CLIP) + CLIP.length + 35;
  // XOR with 1 flips the lowest bit, so the byte is sure to change, for example from 6 to 7 or
  // from 7 to 6. Only the copy in memory changes; the file at zip stays intact for the other rows.
  bytes.writeUInt8(bytes.readUInt8(inCiphertext) ^ 1, inCiphertext);
  // Bit 0 of a ZIP entry's flags marks it as encrypted, so this archive claims one encrypted entry
  // among plain ones.
  const mixed = writeZip([...samplePackage(), { ...fileOf('x'), flags: 1 }]);
  // Two rows look alike but differ in kind. The flipped bit breaks the authentication of an entry,
  // so the whole package is refused. The replaced clip was encrypted properly with the right
  // password, so it decrypts and only then fails against the manifest's hash.
  for (const [path, options, expected] of [
    [zip, { password }, INTACT],
    [zip, {}, /Enter its package password/],
    [zip, { password: 'wrong' }, /^The export package password is incorrect\.$/],
    [zip, { password, signal: AbortSignal.abort(new Error('Stopped.')) }, /^Stopped\.$/],
    [writeZip(bytes), { password }, /^Encrypted ZIP entry authentication failed\.$/],
    [writeEncryptedZip(replacing(CLIP, fileOf(CLIP, 'other'))), { password }, MODIFIED],
    [mixed, { password }, /^The ZIP mixes encrypted and unencrypted files/],
  ] as const) {
    assert.match(await verifyInHost(path, options), expected);
  }
});

test('progress covers every file of many, and a cancel ends the pass', async () => {
  // Each file holds a single byte, so in the final report the byte totals must equal the file
  // count of 400.
  const many = Array.from({ length: 400 }, (_none, number) => fileOf(`Maps/${number}.mp4`, 'x'));
  const zip = writeZip([...many, fileOf(MANIFEST, JSON.stringify({ mapFiles: many.map(declare) }))]);
  const reports: VerificationProgress[] = [];
  assert.match(await verifyInHost(zip, { onProgress: (report) => reports.push(report) }), /^All 400 files/);
  assert.deepEqual(reports.at(-1), { completed: 400, total: 400, bytesProcessed: 400, totalBytes: 400 });

  const cancel = new AbortController();
  // A report with 0 completed files is falsy and doesn't cancel, so the abort comes only after at
  // least one file is done, in the middle of the pass.
  const onProgress = ({ completed }: VerificationProgress) =>
    completed && cancel.abort(new Error('Stopped.'));
  // The verdict must be the message of the abort's own error, not a result for the files checked
  // so far.
  assert.equal(await verifyInHost(zip, { onProgress, signal: cancel.signal }), 'Stopped.');
});
