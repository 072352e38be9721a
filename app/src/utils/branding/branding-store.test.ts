/*
 * Tests the store of the report logo on real files in temporary folders. One table sends
 * hand-built PNG and SVG bytes straight to `inspectLogo`. The other tests start from
 * `storeWithLogo`, which saves a valid logo through the same two calls an upload uses, then change
 * the source, the stored file or the record and look at what `resolveStoredBrandingLogo` or
 * `removeBrandingLogo` makes of it. Every call of that helper has its own data folder, so the
 * tests share no state.
 */
import assert from 'node:assert/strict';
import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  rmSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { messageOf } from '../../shared/errors.ts';
import { vouchNotNamedByPage } from '../files/picked-path.ts';
import {
  getBrandingDir,
  readChosenLogo,
  removeBrandingLogo,
  resolveStoredBrandingLogo,
  saveBrandingLogo,
} from './branding-store.ts';
import { inspectLogo, MAX_LOGO_BYTES } from './inspect-logo.ts';

/**
 * Writes just what the inspection reads: the signature and two big-endian sides. 24 bytes is the
 * least that holds both, as the height fills bytes 20 to 23. A larger `size` pads with zeros,
 * which lets a case hit the byte limit exactly.
 */
function png(width: number, height: number, size = 24): Buffer {
  const bytes = Buffer.alloc(size);
  bytes.write('89504e470d0a1a0a', 'hex');
  bytes.writeUInt32BE(width, 16);
  bytes.writeUInt32BE(height, 20);
  return bytes;
}

const svg = (attributes: string, content = '') => Buffer.from(`<svg ${attributes}>${content}</svg>`);
const SLOT = 'width="220" height="88"';

test('a logo is a small PNG or a self-contained SVG in the shape of the slot', () => {
  // Some rows break two rules at once to pin the order of the checks: the `.jpg` that is one byte
  // too long reports its size, not its type. Others sit beside a limit: 221 / 88 is about 2.511
  // and passes, while 252 / 100 is 2.52 and misses 2.5 by a hair more than the tolerance. Cut to
  // 22 bytes, a PNG still has its width but no whole height.
  const cases: [string, Buffer, RegExp][] = [
    ['a.PNG', png(220, 88, MAX_LOGO_BYTES), /^220 x 88$/],
    ['a.jpg', png(220, 88, MAX_LOGO_BYTES + 1), /512 KB/],
    ['a.jpg', png(220, 88), /an SVG or PNG file/],
    ['a.png', svg(SLOT), /signature is invalid/],
    ['a.png', png(220, 88).subarray(0, 22), /could not be read/],
    ['a.png', png(221, 88), /^221 x 88$/],
    ['a.png', png(252, 100), /aspect ratio/],
    ['a.png', png(2200, 880), /^2200 x 880$/],
    ['a.png', png(2201, 880), /no larger/],
    ['a.svg', png(220, 88), /missing an <svg>/],
    ['a.svg', Buffer.from('<svg '.repeat(100_000)), /missing an <svg>/],
    ['a.svg', svg(`stroke-width="1" width='220PX' height="88.0"`), /^220 x 88$/],
    ['a.svg', svg('width="100%" height="88" viewBox="0,0 440 176"'), /^440 x 176$/],
    ['a.svg', svg('width="220pt" height="88pt" viewBox="0 440 176"'), /valid viewBox/],
    ['a.svg', svg(SLOT, '<SCRIPT/>'), /embedded content/],
    ['a.svg', svg(SLOT, '<s:script xmlns:s="http://www.w3.org/2000/svg"/>'), /embedded content/],
    ['a.svg', svg(`${SLOT}\nonload ="x()"`), /unsafe attributes/],
    ['a.svg', svg(SLOT, '<use xlink:href="#a"/>'), /self-contained/],
    ['a.svg', svg(SLOT, '<path fill="url (#a)"/>'), /self-contained/],
  ];
  for (const [name, bytes, expected] of cases) {
    // Holds either the size found or the message thrown, so one pattern per row can judge both. A
    // row that expects a refusal fails if the logo is accepted, because a size such as `221 x 88`
    // doesn't match the message.
    let outcome: string;
    try {
      const { width, height } = inspectLogo(bytes, name);
      outcome = `${width} x ${height}`;
    } catch (error) {
      outcome = messageOf(error);
    }
    assert.match(outcome, expected);
  }
});

function storeWithLogo() {
  const options = { dataDir: mkdtempSync(join(tmpdir(), 'branding-')) };
  const folder = getBrandingDir(options);
  // The source lies beside the `branding` folder, not in it, so a listing of that folder shows
  // what the store itself wrote.
  const source = vouchNotNamedByPage(join(options.dataDir, 'logo.png'));
  writeFileSync(source, png(220, 88));
  const metadata = saveBrandingLogo(readChosenLogo(source), options);
  const record = join(folder, 'pdf-logo.json');
  // Writes over the record alone and leaves the logo file as it was. Fields in `change` win over
  // the saved ones, and the rest stay valid, so a case breaks just the field that it names.
  const editRecord = (change: object) => writeFileSync(record, JSON.stringify({ ...metadata, ...change }));
  return {
    options,
    folder,
    source,
    metadata,
    record,
    editRecord,
    file: join(folder, metadata.storedFilename),
  };
}

test('a refused upload keeps the stored logo, and an accepted one replaces its file', () => {
  const { options, folder, source, metadata } = storeWithLogo();
  // Lengthens the source to 3 GiB without writing that much. The reader stops one byte past the
  // limit, so the refusal comes without loading the file. It is thrown before `saveBrandingLogo`
  // runs.
  truncateSync(source, 3 * 1024 ** 3);
  assert.throws(() => saveBrandingLogo(readChosenLogo(source), options), /512 KB/);
  const dataUri = `data:image/png;base64,${png(220, 88).toString('base64')}`;
  assert.deepEqual(resolveStoredBrandingLogo(options), { ok: true, reason: null, metadata, dataUri });

  // The first save replaces the 220 x 88 file. The second has the same bytes, hence the same hash
  // and file name, and must not discard the file it has just written as the "previous" one.
  writeFileSync(source, png(440, 176));
  saveBrandingLogo(readChosenLogo(source), options);
  const { storedFilename } = saveBrandingLogo(readChosenLogo(source), options);
  assert.deepEqual(readdirSync(folder).sort(), [storedFilename, 'pdf-logo.json']);
  removeBrandingLogo(options);
  assert.deepEqual(readdirSync(folder), []);
  assert.equal(removeBrandingLogo(options), true);
});

test('a logo whose file or record was changed is not used', () => {
  // Each row passes the checks that come before the one it aims at. The appended `x` leaves the
  // PNG header readable, so the hash alone gives it away. 440 x 176 has the right shape and a
  // permitted size, so it is refused only when compared with the 220 x 88 in the file.
  const cases: [string, (store: ReturnType<typeof storeWithLogo>) => void][] = [
    ['metadata_missing', ({ editRecord }) => editRecord({ storedFilename: '..\\logo.png' })],
    ['Logo dimensions could not be read.', ({ editRecord }) => editRecord({ width: {} })],
    ['metadata_mime_invalid', ({ editRecord }) => editRecord({ mimeType: 'text/html' })],
    ['file_missing', ({ file }) => rmSync(file)],
    ['file_too_large', ({ file }) => truncateSync(file, MAX_LOGO_BYTES + 1)],
    ['hash_mismatch', ({ file }) => appendFileSync(file, 'x')],
    ['metadata_file_mismatch', ({ editRecord }) => editRecord({ width: 440, height: 176 })],
  ];
  for (const [reason, damage] of cases) {
    const store = storeWithLogo();
    damage(store);
    assert.equal(resolveStoredBrandingLogo(store.options).reason, reason);
  }
});

test('a record that cannot be removed fails the removal', () => {
  const { options, record } = storeWithLogo();
  rmSync(record);
  // A folder in the record's place can be neither read as a record nor removed as a file. The
  // record has to go first, since `mkdirSync` fails where a file already stands.
  mkdirSync(record);
  assert.throws(() => removeBrandingLogo(options), { message: 'Could not remove custom logo.' });
});
