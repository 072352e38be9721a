/*
 * Runs the image checks against a real print browser, since only decoding shows whether a file can
 * be drawn. Each test starts a browser on a fresh profile folder and closes it when the test ends.
 * Good and damaged images go through the same functions, and the damaged ones must be refused with
 * the expected message.
 */
import assert from 'node:assert/strict';
import { join } from 'node:path';
import { test } from 'node:test';
import {
  assertImageDecodes,
  assertLogoDraws,
  makeImageThumbnail,
} from '../../app/src/ipc/maps/decode-image.ts';
import { inspectPlanImage } from '../../app/src/ipc/maps/plan-image.ts';
import { pngOf } from '../../app/src/ipc/maps/test-map-workspace.ts';
import { createPrintBrowser } from '../../app/src/shell/print/print-browser.ts';
import { newFolder } from '../open-app.ts';

test('a plan is one that the browser can draw', async (t) => {
  const browser = createPrintBrowser(join(newFolder('decode'), 'profile'));
  t.after(() => browser.close());
  await assertImageDecodes(browser, pngOf(3000, 2000));
  const thumbnail = await makeImageThumbnail(browser, pngOf(3000, 2000), 260);
  assert.match(thumbnail, /^data:image\/png;base64,/);
  const { width, height } = inspectPlanImage(Buffer.from(thumbnail.split(',')[1] ?? '', 'base64'));
  // The height follows the width: 2000 × 260 / 3000 is 173.3, rounded to 173.
  assert.deepEqual([width, height], [260, 173]);
  // Overwrites bytes 45 to 54. A PNG's signature and header chunk end at byte 33, so the size
  // stays readable and only decoding can find the damage.
  const broken = pngOf(30, 20).fill(0xaa, 45, 55);
  for (const bytes of [broken, pngOf(40_000, 40_000)]) {
    await assert.rejects(
      assertImageDecodes(browser, bytes),
      /^Error: Building-plan image could not be decoded\.$/,
    );
  }
});

test('a logo is one that the browser draws whole', async (t) => {
  const browser = createPrintBrowser(join(newFolder('decode'), 'profile'));
  t.after(() => browser.close());
  const png = pngOf(220, 88);
  const namespace = 'http://www.w3.org/2000/svg';
  // For SVG the namespace decides, however it is written: with spaces, with a prefix or through an
  // entity. The PNG cut at 33 bytes has a header but no pixels.
  const cases: readonly (readonly [content: Buffer | string, isDrawn: boolean])[] = [
    [png, true],
    [Buffer.concat([png, Buffer.from('more')]), true],
    [png.subarray(0, -12), false], // Without the end mark.
    [png.subarray(0, 33), false],
    [`<svg xmlns = '${namespace}'><g/></svg>`, true],
    [`<s:svg xmlns:s="${namespace}"/>`, true],
    [`<!DOCTYPE svg [<!ENTITY ns "${namespace}">]><svg xmlns="&ns;"/>`, true],
    ['<svg width="220" height="88"/>', false],
    [`<svg xmlns="${namespace}"><g></svg>`, false],
  ];
  for (const [content, isDrawn] of cases) {
    const mimeType = typeof content === 'string' ? 'image/svg+xml' : 'image/png';
    const drawn = assertLogoDraws(browser, { bytes: Buffer.from(content), mimeType });
    if (isDrawn) await drawn;
    else await assert.rejects(drawn, /^Error: (SVG|PNG) logo cannot be drawn: /, String(content));
  }
});
