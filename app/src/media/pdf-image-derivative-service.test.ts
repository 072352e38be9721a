/*
 * Checks the photo conversion end to end by running the real FFmpeg, with nothing mocked. A test
 * has FFmpeg draw a photo into a fresh folder, converts it to a data URI, then has ffprobe or
 * FFmpeg read that result back. The conversion gets a second folder as its temporary root, so
 * whatever it leaves behind shows up there. Tests share no files with one another.
 */
import assert from 'node:assert/strict';
import { execFileSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { getFfmpegPath, getFfprobePath } from './ffmpeg-path.ts';
import { createPdfImageDataUri } from './pdf-image-derivative-service.ts';

const skip = !getFfmpegPath();

/**
 * The size is appended to the end of `picture`, so it lands on the last filter: 'testsrc' becomes
 * 'testsrc=s=64x48', and a chain ending in 'scale' becomes '...,scale=s=64x48'.
 */
function addPhoto(name: string, size = '64x48', picture = 'testsrc') {
  const [folder = '', tempRoot = ''] = ['photos-', 'converted-'].map((prefix) =>
    mkdtempSync(join(tmpdir(), prefix)),
  );
  // The PNG goes to standard output and Node writes the file, because FFmpeg would take a "%20d"
  // in an output name for a sequence number.
  const args = [
    '-v',
    'error',
    '-f',
    'lavfi',
    '-i',
    `${picture}=s=${size}`,
    '-frames:v',
    '1',
    '-c:v',
    'png',
    '-f',
    'image2pipe',
    '-',
  ];
  const path = join(folder, name);
  writeFileSync(path, execFileSync(getFfmpegPath() ?? '', args));
  return { folder, tempRoot, path };
}

/**
 * Gives codec, width and height as one line, such as "mjpeg,1600,1200".
 */
function describeImage(dataUri: string): string {
  const input = Buffer.from(dataUri.replace('data:image/jpeg;base64,', ''), 'base64');
  const args = ['-v', 'error', '-show_entries', 'stream=codec_name,width,height', '-of', 'csv=p=0', '-'];
  return execFileSync(getFfprobePath() ?? '', args, { input })
    .toString()
    .trim();
}

test('a photo becomes a JPEG that fits, whatever its name, and the original is not touched', {
  skip,
}, async () => {
  // 2001x1501 scales to 1600x1200.2, and halving, truncating and doubling makes that 1200. For
  // 3000x2 the height comes to 1.07, which would truncate to 0 but is held at 2. 64x48 is already
  // small enough and keeps its size.
  for (const [name, size, expected] of [
    ['large.PNG', '2000x1500', 'mjpeg,1600,1200'],
    ['odd.png', '2001x1501', 'mjpeg,1600,1200'],
    ['line.png', '3000x2', 'mjpeg,1600,2'],
    ['front%20door.png', '64x48', 'mjpeg,64,48'],
  ] as const) {
    const { path, tempRoot } = addPhoto(name, size);
    const changed = statSync(path).ctimeMs;
    assert.equal(describeImage(await createPdfImageDataUri(path, { tempRoot })), expected);
    assert.deepEqual([statSync(path).ctimeMs, readdirSync(tempRoot)], [changed, []]);
  }
});

test('every accepted format is converted', { skip }, async () => {
  const { folder, path, tempRoot } = addPhoto('source.png');
  for (const name of ['a.jpg', 'a.webp', 'a.gif', 'a.bmp']) {
    // FFmpeg chooses the format by the extension, so each file really holds what its name says.
    execFileSync(getFfmpegPath() ?? '', ['-v', 'error', '-i', path, join(folder, name)]);
    const dataUri = await createPdfImageDataUri(join(folder, name), { tempRoot });
    assert.equal(describeImage(dataUri), 'mjpeg,64,48', name);
  }
});

test('an animation gives its first frame', { skip }, async () => {
  const { folder, tempRoot } = addPhoto('unused.png');
  for (const name of ['a.gif', 'a.webp']) {
    const path = join(folder, name);
    const frames = ['-v', 'error', '-f', 'lavfi', '-i', 'testsrc=s=64x48:r=1', '-frames:v', '3'];
    execFileSync(getFfmpegPath() ?? '', [...frames, path]);
    assert.equal(describeImage(await createPdfImageDataUri(path, { tempRoot })), 'mjpeg,64,48', name);
  }
});

test('what is transparent becomes white, not black', { skip }, async () => {
  const { path, tempRoot } = addPhoto('signature.png', '64x48', 'color=black@0,format=rgba,scale');
  const [, base64 = ''] = (await createPdfImageDataUri(path, { tempRoot })).split(',');
  const args = ['-v', 'error', '-i', '-', '-f', 'rawvideo', '-pix_fmt', 'gray', '-'];
  const pixels = execFileSync(getFfmpegPath() ?? '', args, { input: Buffer.from(base64, 'base64') });
  // One gray byte per pixel: a set of just 255 means that no pixel stayed black.
  assert.deepEqual([...new Set(pixels)], [255]);
});

test('a photo without its end is refused where only whole ones are wanted, but none that has all its pixels', {
  skip,
}, async () => {
  const { folder, path, tempRoot } = addPhoto('source.png', '640x480');
  const file = join(folder, 'a.jpg');
  execFileSync(getFfmpegPath() ?? '', ['-v', 'error', '-i', path, file]);
  const photo = readFileSync(file);
  const convert = (content: Buffer, wholeOnly: boolean) => {
    // Each call overwrites the same file, so one conversion must finish before the next begins.
    writeFileSync(file, content);
    return createPdfImageDataUri(file, { tempRoot, wholeOnly });
  };
  const half = photo.subarray(0, photo.length / 2);
  // The size stands in the header, so half a file still gives a picture of full size.
  assert.equal(describeImage(await convert(half, false)), 'mjpeg,640,480');
  await assert.rejects(convert(half, true), /could not be prepared for the PDF: \S/);
  const withoutEndMarker = photo.subarray(0, -2);
  const withVideo = Buffer.concat([photo, half]); // As phones append one, or a second picture.
  for (const whole of [photo, withoutEndMarker, withVideo]) {
    assert.equal(await convert(whole, true), await convert(photo, false));
  }
});

test('a photo over the limit is converted again with the next profile', { skip }, async () => {
  const { path, tempRoot } = addPhoto('a.png', '640x480');
  // The limit counts the characters of the whole URI: 3000 leaves room for about 2.2 KB of JPEG,
  // too little for the first profile.
  const profiles = [
    { longestEdge: 640, quality: 2 },
    { longestEdge: 32, quality: 9 },
  ];
  assert.equal(
    describeImage(await createPdfImageDataUri(path, { tempRoot, profiles, maxDataUriBytes: 3000 })),
    'mjpeg,32,24',
  );
});

test('a failed conversion says why and leaves nothing behind', { skip }, async () => {
  const { folder, path, tempRoot } = addPhoto('a.png');
  mkdirSync(join(folder, 'folder.jpg'));
  writeFileSync(join(folder, 'text.jpg'), 'not a photo');
  // Names a real image beside it, so only the list of permitted readers makes this fail.
  writeFileSync(join(folder, 'playlist.jpg'), 'ffconcat version 1.0\nfile a.png\n');
  // A limit of 5 is shorter than the URI's own prefix, so every profile fails.
  for (const [source, options, message] of [
    [' ', {}, /path is missing/],
    [join(folder, 'a.heic'), {}, /format is unsupported/],
    [join(folder, 'gone.jpg'), {}, /missing or unreadable/],
    [join(folder, 'folder.jpg'), {}, /not a readable file/],
    [join(folder, 'text.jpg'), {}, /could not be prepared for the PDF: \S/],
    [join(folder, 'playlist.jpg'), {}, /could not be prepared for the PDF: \S/],
    [path, { maxDataUriBytes: 5 }, /below the 10 MB PDF limit/],
  ] as const) {
    await assert.rejects(createPdfImageDataUri(source, { tempRoot, ...options }), message);
  }
  const controller = new AbortController();
  const converting = createPdfImageDataUri(path, { tempRoot, signal: controller.signal });
  // The call has already made its folder by now but not started FFmpeg. The abort's own reason
  // must come out, not FFmpeg's error.
  controller.abort(new Error('Stopped.'));
  await assert.rejects(converting, { message: 'Stopped.' });
  assert.deepEqual(readdirSync(tempRoot), []);
});
