/*
 * Measures the map of one case in three ways, each as a ratio to something timed on the same
 * machine. Frames while panning, zooming and dragging with 1,000 items are compared with a bare
 * canvas that draws as many icons and labels. Single edits among 5,000 items are compared with the
 * same edits among 50, and opening the map with reading its case. The parts share one page and
 * depend on their order: the last one opens the map of 5,000 items that the edits leave behind.
 */
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { addSampleCases, openCase } from '../tests/cases/sample-cases.ts';
import { inDatabase } from '../tests/evidence/stored-items.ts';
import { storeManyPins } from '../tests/maps/many-map-items.ts';
import { settled } from '../tests/open-app.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { median, report } from './measure.ts';
import { timePress } from './time-press.ts';

declare const qelApi: QelApi;

const FRAMES = 60;
const ROUNDS = 5;
const EDITS = 9;

const ends: (() => unknown)[] = [];
const { page, workspace } = await openSignedIn({ after: (end) => ends.push(end as () => unknown) });
const { fraud } = await addSampleCases(page);
await openCase(page, 'Invoice');

async function showMapOf(count: number): Promise<void> {
  inDatabase(workspace, (db) => storeManyPins(db, fraud, count));
  // The map is left and entered again, so that it is shown with the pins just written behind the
  // application's back.
  await page.click('#nav-dashboard');
  await settled(page);
  await page.click('#nav-maps');
  await settled(page);
  await page.click('#maps-fit-items');
}

/** Milliseconds that a frame takes in which this happens, the drawing included. */
const frameTime = (gesture: 'move' | 'wheel'): Promise<number> =>
  page.evaluate(
    async (kind, frames) => {
      const canvas = document.getElementById('maps-items') as HTMLCanvasElement;
      const painter = canvas.getContext('2d');
      const { left, top } = canvas.getBoundingClientRect();
      const times: number[] = [];
      for (let frame = 0; frame < frames; frame++) {
        let start = 0;
        // Callbacks of a frame run in the order of their requests. This one is asked for before
        // the event and so starts the clock ahead of any drawing that the event asks for; the one
        // awaited below comes after that drawing. The wait for the frame itself is thus left out.
        requestAnimationFrame(() => {
          start = performance.now();
        });
        const at = { clientX: left + 100 + 5 * frame, clientY: top + 200, isPrimary: true };
        // The wheel turns back and forth by 12, 30 times each way, so the zoom stays near where it
        // began. Moves go five pixels to the right per frame, from 100 to 395.
        canvas.dispatchEvent(
          kind === 'wheel'
            ? new WheelEvent('wheel', { ...at, deltaY: frame % 2 ? 12 : -12, cancelable: true })
            : new PointerEvent('pointermove', at),
        );
        await new Promise(requestAnimationFrame);
        painter?.getImageData(0, 0, 1, 1); // Waits until everything is drawn.
        times.push(performance.now() - start);
      }
      // The upper of the two middle values, index 30 of 60. The number of frames has to be even:
      // half of an odd one is no index, and the result would be 0.
      return times.sort((one, other) => one - other)[frames / 2] ?? 0;
    },
    gesture,
    FRAMES,
  );

/** The same for a bare canvas with as many icons and labels. */
const bareFrameTime = (icons: number): Promise<number> =>
  page.evaluate(
    async (count, frames) => {
      const canvas = document.createElement('canvas');
      const map = document.getElementById('maps-items') as HTMLCanvasElement;
      // The same number of pixels as the map, as clearing and reading back depend on it.
      Object.assign(canvas, { width: map.width, height: map.height });
      canvas.style.cssText = 'position: fixed; inset: 0';
      document.body.append(canvas);
      const painter = canvas.getContext('2d') as CanvasRenderingContext2D;
      const icon = new Image();
      icon.src = '../assets/map-markers/incident.png';
      // Decoded beforehand, or the first frame would pay for it.
      await icon.decode();
      const times: number[] = [];
      for (let frame = 0; frame < frames; frame++) {
        await new Promise(requestAnimationFrame);
        const start = performance.now();
        painter.clearRect(0, 0, canvas.width, canvas.height);
        painter.font = '600 12px "IBM Plex Sans"';
        for (let number = 0; number < count; number++) {
          // The remainders scatter the icons over the whole canvas: number 3 lies at 0.71 of the
          // width and 0.265 of the height. Adding the frame moves them all by a pixel, so that no
          // two frames are alike.
          const [x, y] = [
            ((number * 0.57) % 1) * canvas.width + frame,
            ((number * 0.755) % 1) * canvas.height,
          ];
          painter.drawImage(icon, x, y, 46, 46);
          painter.fillText(`Witness ${number}`, x, y);
        }
        painter.getImageData(0, 0, 1, 1);
        times.push(performance.now() - start);
      }
      // Removed before the next gesture, since it covers the window and would take the clicks.
      canvas.remove();
      return times.sort((one, other) => one - other)[frames / 2] ?? 0;
    },
    icons,
    FRAMES,
  );

/** The place of a pin near the middle of the map, in the window. */
const findPin = () =>
  page.$eval('#maps-items', (canvas) => {
    const { left, top, width, height } = canvas.getBoundingClientRect();
    for (let step = 0; step < 400; step++) {
      const at = { clientX: left + width / 2 + step, clientY: top + height / 2, isPrimary: true };
      canvas.dispatchEvent(new PointerEvent('pointermove', at));
      // The title of the canvas serves as the sign that the pointer is over a pin. It is read
      // right after the event, so it has to be set while the event is handled.
      if ((canvas as HTMLElement).title) return { x: at.clientX, y: at.clientY };
    }
    throw new Error('No pin is in sight.');
  });

await showMapOf(1000);
const frames = { panning: [] as number[], zooming: [] as number[], 'dragging an item': [] as number[] };
for (let round = 0; round < ROUNDS; round++) {
  // Taken anew in each round, next to the times it is compared with, so that a slower spell of the
  // machine affects both.
  const reference = await bareFrameTime(1000);
  const { x, y } = await findPin();
  await page.click('[data-mode="select"]');
  await page.mouse.move(x, y);
  // A real press of the mouse, held while frameTime sends its moves; without it they would only
  // hover.
  await page.mouse.down();
  frames['dragging an item'].push((await frameTime('move')) / reference);
  await page.mouse.up();
  await page.click('[data-mode="pan"]');
  // As plain JSON, because the sides of a DOMRect are getters and would be lost on the way out of
  // the page.
  const corner = await page.$eval('#maps-items', (canvas) => canvas.getBoundingClientRect().toJSON());
  await page.mouse.move(corner.left + 3, corner.top + 3);
  await page.mouse.down();
  frames.panning.push((await frameTime('move')) / reference);
  await page.mouse.up();
  // Panning has moved the pins, and zooming starts from the full view again.
  await page.click('#maps-fit-items');
  frames.zooming.push((await frameTime('wheel')) / reference);
  await page.click('#maps-fit-items');
}
for (const [name, ratios] of Object.entries(frames)) {
  report(`a frame while ${name}`, median(ratios), 1.2, 'a bare canvas with 1,000 icons and labels');
}

/** Milliseconds until the frame that shows the change is drawn. */
const timeEdit = (edit: 'select' | 'type' | 'drop', number: number): Promise<number> =>
  page.evaluate(
    async (kind, place) => {
      const canvas = document.getElementById('maps-items') as HTMLCanvasElement;
      const { left, top, width, height } = canvas.getBoundingClientRect();
      const start = performance.now();
      if (kind === 'type') {
        // The insertion goes to the focused field and raises an input event there, as a key press
        // would.
        document.getElementById('maps-label-input')?.focus();
        document.execCommand('insertText', false, 'x');
      } else {
        // Each edit has its own place, from 30 % of the width for number 0 to 62 % for number 8,
        // so that no drop lands on the one before.
        const at = { clientX: left + width * (0.3 + 0.04 * place), clientY: top + height / 2 };
        canvas.setPointerCapture = () => {}; // The browser knows of no such pointer.
        for (const type of ['pointerdown', 'pointerup']) {
          canvas.dispatchEvent(new PointerEvent(type, { ...at, isPrimary: true, button: 0 }));
        }
      }
      // A drop counts until the map has left its pin mode, which the caller must have switched on.
      // The other two edits skip the wait. Each turn of the loop yields to the page, or the mode
      // could never change.
      const isDropping = () => kind === 'drop' && document.querySelector('#maps-canvas[data-mode="pin"]');
      while (isDropping()) await new Promise((resolve) => setTimeout(resolve));
      await new Promise(requestAnimationFrame);
      canvas.getContext('2d')?.getImageData(0, 0, 1, 1);
      return performance.now() - start;
    },
    edit,
    number,
  );

async function timeEdits(count: number) {
  await showMapOf(count);
  const times = { select: [] as number[], type: [] as number[], drop: [] as number[] };
  await page.click('[data-mode="select"]');
  for (let number = 0; number < EDITS; number++) {
    // The clock stops before Escape, so clearing up after a selection is not part of its time.
    times.select.push(await timeEdit('select', number));
    await page.keyboard.press('Escape');
  }
  for (let number = 0; number < EDITS; number++) times.type.push(await timeEdit('type', number));
  await settled(page);
  for (let number = 0; number < EDITS; number++) {
    // Needed before every drop, as timeEdit waits until this mode is over.
    await page.click('[data-mode="pin"]');
    times.drop.push(await timeEdit('drop', number));
  }
  return { select: median(times.select), type: median(times.type), drop: median(times.drop) };
}

const ratios = { select: [] as number[], type: [] as number[], drop: [] as number[] };
for (let round = 0; round < ROUNDS; round++) {
  // One after the other, never at once, and with the 5,000 last: the openings below need that map.
  const [few, many] = [await timeEdits(50), await timeEdits(5000)];
  for (const edit of ['select', 'type', 'drop'] as const) ratios[edit].push(many[edit] / few[edit]);
}
report('selecting one of 5,000 items', median(ratios.select), 1.5, 'one of 50');
report('typing a label among 5,000 items', median(ratios.type), 1.5, 'among 50');
report('dropping a pin among 5,000 items', median(ratios.drop), 1.5, 'among 50');

const openings: number[] = [];
for (let round = 0; round < ROUNDS; round++) {
  await page.click('#nav-dashboard');
  await settled(page);
  const bundle = await page.evaluate(async (id) => {
    // The reference for this round: the same case, read through the same bridge but not shown.
    const start = performance.now();
    await qelApi.caseGetBundle(id);
    return performance.now() - start;
  }, fraud);
  // It is filled again with everything else.
  await page.$eval('#maps-selection-summary', (summary) => summary.replaceChildren());
  // The summary was emptied above, so the selector cannot match what was left from the last visit.
  openings.push((await timePress(page, '#nav-maps', '#maps-selection-summary:not(:empty)')) / bundle);
}
report('opening a map of 5,000 items', median(openings), 2, 'reading its case');
for (const end of ends) await end();
