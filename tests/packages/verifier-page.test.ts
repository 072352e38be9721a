/*
 * Drives the standalone verification page in a browser with packages that strain it: many small
 * files, a read that hangs, and names that are long or misleading. Each test opens its own page,
 * hands it a package by the file input or by dropping, and reads the verdict, the progress news or
 * the layout. To make rare conditions certain, the tests force garbage collection and replace the
 * page's `Blob.prototype.stream` and `performance.now`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Entry } from '../../app/src/utils/files/archives/test-archive.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { inContrastTheme } from '../pictures.ts';
import { CLIP, declare, fileOf, replacing, samplePackage, writeFolder, writeZip } from './sample-package.ts';
import { choosePackage, dropPackage, openVerifierPage, verifyInPage } from './verifier-page.ts';

const MANY = Array.from({ length: 200 }, (_none, number) => fileOf(`Maps/${number}.png`));
/**
 * 200 maps and the six sample files give the 206 that the verdict must count.
 */
const LARGE_PACKAGE = [...MANY, ...samplePackage({}, { mapFiles: MANY.map(declare) })];

test('many small files are verified to the end, however the package is handed over', async (t) => {
  const page = await openVerifierPage(t);
  // Without this, a browser that loses reads when it clears up memory often gets through by chance.
  await page.evaluate('setInterval(gc, 50); undefined');
  for (const path of [writeFolder(LARGE_PACKAGE), writeZip(LARGE_PACKAGE)]) {
    for (const hand of [choosePackage, dropPackage]) {
      assert.equal(await verifyInPage(page, path, hand), 'All 206 files verified intact');
    }
  }
});

test('a read that stands still is named until it goes on, also in an enlarged page', async (t) => {
  const page = await openVerifierPage(t);
  await page.setViewport({ width: 640, height: 400 });
  await page.evaluate(() => {
    const { stream } = Blob.prototype;
    Blob.prototype.stream = function () {
      // Slices are no `File` and are read as usual, and so is anything named `manifest.json`,
      // including the evidence file of that name. The clip comes next in the manifest, which is
      // why the notice below names it.
      if (!(this instanceof File) || this.name === 'manifest.json') return stream.call(this);
      const held = new TransformStream();
      // Each held read replaces `goOn`, so calling it releases the latest one.
      Object.assign(globalThis, { goOn: () => stream.call(this).pipeTo(held.writable) });
      return held.readable;
    };
  });
  await choosePackage(page, writeFolder(samplePackage()));
  const readNews = async (selector: string) => {
    const news = await page.waitForSelector(`#progress-news > ${selector}`);
    return news?.evaluate(({ textContent }) => textContent);
  };
  // Moves the page's clock 30 seconds ahead at once and leaves it standing there, so the test need
  // not wait.
  const passHalfMinute = () =>
    page.evaluate(() => {
      const later = performance.now() + 30_000;
      performance.now = () => later;
    });
  // The first news must be there before the clock jumps, so that the wait is measured from a read
  // already under way.
  await readNews('.spoken');
  await passHalfMinute();
  assert.match(
    `${await readNews('.banner')}`,
    /^Nothing has been read for 30 seconds\..* Files\/Gate camera\.mp4\./,
  );
  // The viewport is 400 px high, so the whole notice must be visible without scrolling; rounding
  // down forgives a fraction of a pixel.
  const bottom = await page.$eval('#progress-news', (news) => news.getBoundingClientRect().bottom);
  assert.ok(Math.floor(bottom) <= 400, `The notice ends at ${bottom} px.`);
  // Ending in `undefined` keeps `evaluate` from waiting for the promise that `goOn` returns.
  await page.evaluate('goOn(); undefined');
  assert.match(`${await readNews('.spoken')}`, /% done$/);
});

test('the results can be read enlarged, in a narrow window and in a contrast theme', async (t) => {
  const page = await openVerifierPage(t);
  // U+202E reverses the direction of the text after it, so `gpj.mp4` would be displayed as
  // `4pm.jpg`. The page must spell the character out and show `<b>` as text.
  const originalName = `<b>${'Zufahrt Nord '.repeat(9)}\u202Egpj.mp4`;
  const sections = { included: ['Files'], excluded: ['Statements', 'Incident Maps'] };
  const manifest = samplePackage({ originalName, type: 'case_media' }, { sections }).at(-1) as Entry;
  // The clip is left out, the changed manifest takes the old one's place, and an undeclared file
  // is added whose name is 155 characters without a space, which tests the wrapping.
  const damaged = [...replacing(CLIP).slice(0, -1), manifest, fileOf(`x${'_long'.repeat(30)}.exe`)];
  assert.match(
    await verifyInPage(page, writeFolder(damaged)),
    /^NOT VERIFIED: 1 file missing from package, 1 file not/,
  );
  const facts = await page.$eval('.facts', ({ textContent }) => textContent);
  assert.match(`${facts}`, /Contents:FilesNot included:Statements, Incident Maps$/);
  const first = await page.$eval('.files', ({ textContent }) => textContent);
  assert.match(
    `${first}`,
    /^Reference Photos \(1\)-Gate camera\.mp4Original name: <b>Zufahrt .*\[U\+202E\]gpj\.mp4\d+ BMISSING$/,
  );

  // 640 and 320 px are what a 1280 px window leaves to the page at 200% and 400% zoom.
  for (const width of [1280, 640, 320]) {
    await page.setViewport({ width, height: 800 });
    const nameWidth = await page.$eval('.name', (name) => name.clientWidth);
    assert.ok(nameWidth > 200, `${nameWidth} px for a name in ${width} px`);
    const look = async () => assert.deepEqual(await findFlaws(page), [], `${width} px`);
    await look();
    await inContrastTheme(page, look);
  }
});
