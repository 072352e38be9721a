import assert from 'node:assert/strict';
import { test } from 'node:test';
import { declare, fileOf, samplePackage, writeFolder, writeZip } from './sample-package.ts';
import { choosePackage, dropPackage, openVerifierPage, verifyInPage } from './verifier-page.ts';

const MANY = Array.from({ length: 200 }, (_none, number) => fileOf(`Maps/${number}.png`));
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

test('a read that stands still is named until it goes on', async (t) => {
  const page = await openVerifierPage(t);
  await page.evaluate(() => {
    const { stream } = Blob.prototype;
    Blob.prototype.stream = function () {
      if (!(this instanceof File) || this.name === 'manifest.json') return stream.call(this);
      const held = new TransformStream();
      Object.assign(globalThis, { goOn: () => stream.call(this).pipeTo(held.writable) });
      return held.readable;
    };
  });
  await choosePackage(page, writeFolder(samplePackage()));
  const readNews = async (selector: string) => {
    const news = await page.waitForSelector(`#progress-news > ${selector}`);
    return news?.evaluate(({ textContent }) => textContent);
  };
  const passHalfMinute = () =>
    page.evaluate(() => {
      const later = performance.now() + 30_000;
      performance.now = () => later;
    });
  await readNews('.spoken');
  await passHalfMinute();
  assert.match(
    `${await readNews('.banner')}`,
    /^Nothing has been read for 30 seconds\..* Files\/Gate camera\.mp4\./,
  );
  await page.evaluate('goOn(); undefined');
  assert.match(`${await readNews('.spoken')}`, /% done$/);
});
