/*
 * Prints the notes of a map with 60 items and awkward names to PDF, once for each of two view
 * modes, and checks the text of the first two pages and the size of the file. The database, the
 * picture and the printer are set up once for both rounds, and each round imports a plan in its
 * own mode before it prints.
 */
import assert from 'node:assert/strict';
import { randomBytes } from 'node:crypto';
import { statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { deflateSync } from 'node:zlib';
import { readMapSheet } from '../../app/src/ipc/maps/map-sheet.ts';
import { printMapNotes } from '../../app/src/ipc/maps/notes/map-notes.ts';
import { openMapWorkspace, PLACEMENT, pngChunk, VIEW } from '../../app/src/ipc/maps/test-map-workspace.ts';
import { inspectRetainedGeometry } from '../../app/src/shared/maps/retained-geometry.ts';
import { newFolder } from '../open-app.ts';
import { HOSTILE_NAMES, openPrinter, readPdfPages } from '../reports/printed-pdf.ts';

/** A picture that can't be compressed, as one of a photographed plan. */
function writeNoise(path: string): void {
  const [width, height] = [VIEW.width, VIEW.height];
  // The eight leading zeros are room for the width and height, written in below.
  const header = Buffer.from([0, 0, 0, 0, 0, 0, 0, 0, 8, 2, 0, 0, 0]);
  header.writeUInt32BE(width);
  header.writeUInt32BE(height, 4);
  const pixels = randomBytes(height * (1 + 3 * width));
  // A PNG row begins with its filter type. Zero means unfiltered, while a random byte could name a
  // filter that doesn't exist.
  for (let row = 0; row < height; row++) pixels[row * (1 + 3 * width)] = 0;
  const chunks = [pngChunk('IHDR', header), pngChunk('IDAT', deflateSync(pixels)), pngChunk('IEND')];
  writeFileSync(path, Buffer.concat([Buffer.from('89504e470d0a1a0a', 'hex'), ...chunks]));
}

test('the notes hold one copy of the picture, and the overview fills one page', async (t) => {
  const { db, importPlan } = openMapWorkspace();
  const { id } = db.requireMapWorkspace(1);
  db.renameMapWorkspace(1, id, { name: HOSTILE_NAMES[4], actor: 'Ana' });
  db.db.prepare('UPDATE cases SET title = ?').run(HOSTILE_NAMES.slice(0, 4).join(' '));
  for (let item = 0; item < 60; item++) {
    const label = HOSTILE_NAMES[item % 5];
    db.addMapItem(1, { ...VIEW, lng: VIEW.lng + (item - 30) / 5000, label, note: label }, 'Ana');
  }
  const picturePath = join(newFolder('picture'), 'a #1 ü.png');
  writeNoise(picturePath);
  const printer = openPrinter(t);
  for (const viewMode of ['geographic', 'interior']) {
    await importPlan(undefined, 'plan.png', { ...PLACEMENT, viewMode });
    const pdf = await printMapNotes(printer, {
      sheet: readMapSheet(db, 1),
      picturePath,
      displayGeometry: inspectRetainedGeometry({ version: 3, lockedView: VIEW }, VIEW),
      classificationLabel: 'INTERNAL',
    });
    const [overview, first] = readPdfPages(pdf);
    assert.match(overview ?? '', /Building Plan/i);
    assert.match(first ?? '', /^(Ground floor .*)?MAP ITEMS 1 /i);
    // The PDF must outgrow the picture, which it has to contain, yet stay too small for two
    // copies. With a picture of 4 MB the limit is about 7.3 MB, and two copies would need 8.
    assert.ok(
      pdf.length > statSync(picturePath).size && pdf.length < 1.3 * statSync(picturePath).size + 2 ** 21,
    );
  }
});
