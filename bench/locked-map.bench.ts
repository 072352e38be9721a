/*
 * Measures how long the application takes to lock a map with 500 pins and to export its notes as a
 * PDF, each against headless Chromium doing similar drawing. The order of steps matters: the pins
 * are stored before the map is locked, and the sheet that the lock rounds leave behind is read
 * back to build the reference document for the PDF. Both measurements add the host's waits to one
 * list, which is reported at the end beside the size of the first PDF.
 */
import { execFileSync } from 'node:child_process';
import { readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { openQelDb } from '../app/src/db/qel-db.ts';
import { readMapSheet } from '../app/src/ipc/maps/map-sheet.ts';
import { buildLockedMapNotesHtml } from '../app/src/ipc/maps/notes/map-notes.ts';
import { MARKERS } from '../app/src/shared/maps/markers.ts';
import { inspectRetainedGeometry } from '../app/src/shared/maps/retained-geometry.ts';
import { findBrowser } from '../app/src/shell/find-browser.ts';
import { builtFile } from '../app/src/utils/build-folder.ts';
import { addSampleCases } from '../tests/cases/sample-cases.ts';
import { inDatabase } from '../tests/evidence/stored-items.ts';
import { storeManyPins } from '../tests/maps/many-map-items.ts';
import { newFolder } from '../tests/open-app.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { requestWhileAsking } from './longest-wait.ts';
import { measure, report, timed } from './measure.ts';

const ITEMS = 500;
const ROUNDS = 5;
const VIEW = { lat: 49.28, lng: -123.12, zoom: 14, width: 1800, height: 900 };

const ends: (() => unknown)[] = [];
const folder = newFolder('locked-map');
/**
 * One path more than there are rounds, because `measure` runs a warm-up round first: 5 rounds need
 * 0.pdf to 5.pdf.
 */
const pdfs = Array.from({ length: ROUNDS + 1 }, (_none, round) => join(folder, `${round}.pdf`));
const { page, workspace } = await openSignedIn(
  { after: (end) => ends.push(end as () => unknown) },
  { dialogs: pdfs },
);
const { fraud: caseId } = await addSampleCases(page);
inDatabase(workspace, (db) => storeManyPins(db, caseId, ITEMS));
const waits: number[] = [];

/** Runs a browser of its own, which ends with its work. */
function runBrowser(...given: string[]): void {
  const flags = ['--headless=new', '--disable-gpu', `--user-data-dir=${newFolder('reference')}`];
  // Chromium doesn't start as root with its sandbox on. `getuid` is missing on Windows, hence the
  // optional call.
  if (process.getuid?.() === 0) flags.push('--no-sandbox');
  // Blocks until the browser has exited, so a timed run includes its start and its end.
  execFileSync(findBrowser(), [...flags, ...given], { stdio: 'ignore' });
}

const pins = Array.from({ length: ITEMS }, (_none, number) => {
  // Multiples of a fraction, modulo 1, spread the pins without chance, so every run draws the same
  // picture. Pin 3 gets 1.71 % 1 = 0.71 of 1800, or 1278 px, and 2.265 % 1 = 0.265 of 900, or
  // 238.5 px.
  const [x, y] = [((number * 0.57) % 1) * VIEW.width, ((number * 0.755) % 1) * VIEW.height];
  const icon = builtFile('assets', 'map-markers', MARKERS[number % MARKERS.length]?.file ?? '');
  return `<div style="left:${x}px;top:${y}px"><img src="file://${icon}">Witness ${number}</div>`;
});
const pinsPage = join(folder, 'pins.html');
writeFileSync(
  pinsPage,
  `<!doctype html><style>div { position: absolute; font: 600 12px sans-serif } img { width: 46px }</style>${pins.join('')}`,
);

await measure(
  `locking a map of ${ITEMS} items`,
  { reference: 'chromium --screenshot of as many pins and labels', limit: 0.6, rounds: ROUNDS },
  async () => {
    // Kept outside the timed work, because `timed` returns nothing but the duration.
    let wait = 0;
    const ours = await timed(async () => {
      const lock = { workspaceId: null, locked: true, ...VIEW };
      wait = (await requestWhileAsking(page, 'caseMapStateSet', caseId, lock)).longestWait;
    });
    waits.push(wait);
    const reference = await timed(() =>
      runBrowser(
        `--screenshot=${join(folder, 'pins.png')}`,
        `--window-size=${VIEW.width},${VIEW.height}`,
        pinsPage,
      ),
    );
    return { ours, reference };
  },
);

const dataDir = join(workspace, 'qel-data');
const db = openQelDb({ dbPath: join(dataDir, 'qel.sqlite') });
const sheet = readMapSheet(db, caseId);
db.db.close();
const artifact = sheet.mapState.currentArtifact;
/**
 * Without an artifact this is the data folder itself, which can't be read as a file, so the run
 * stops here.
 */
const picturePath = join(dataDir, artifact?.pngRelativePath ?? '');
const picture = readFileSync(picturePath);
/**
 * A PNG starts with 8 bytes of signature, then the length and type of its header chunk, 4 bytes
 * each. Width and height follow at 16 and 20, big-endian.
 */
const size = { width: picture.readUInt32BE(16), height: picture.readUInt32BE(20) };
const notes = join(folder, 'notes.html');
const displayGeometry = inspectRetainedGeometry(artifact?.scene, size);
const classificationLabel = 'INTERNAL';
writeFileSync(
  notes,
  buildLockedMapNotesHtml({ sheet, picturePath, displayGeometry, classificationLabel }).toString(),
);

await measure(
  `the notes of ${ITEMS} items`,
  { reference: 'chromium --print-to-pdf of the same document', limit: 1.5, rounds: ROUNDS },
  async () => {
    let wait = 0;
    const ours = await timed(async () => {
      wait = (await requestWhileAsking(page, 'incidentMapExportPdf', caseId)).longestWait;
    });
    waits.push(wait);
    const reference = await timed(() => runBrowser(`--print-to-pdf=${join(folder, 'reference.pdf')}`, notes));
    return { ours, reference };
  },
);
/**
 * The PDF may hold its picture with 30% on top. For a picture of 10 MiB, a PDF of 14 MiB gives 14
 * - 13 = 1 MiB.
 */
const extra = statSync(pdfs[0] ?? '').size - 1.3 * picture.length;
report("the notes' size", extra / 2 ** 20, 2, 'MiB above 1.3 times their picture');
// The callbacks also add the waits of their warm-up rounds, so this is the worst of 2 times 6.
report('the host meanwhile', Math.max(...waits), 50, 'ms until it answers, at most');
for (const end of ends) await end();
