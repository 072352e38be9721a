/*
 * Measures the heat map of all cases with 100,000 points: how long frames take while it is
 * dragged, and how long new heat takes to appear after a change of zoom or radius. The points are
 * written into the database before the map is opened, and nothing is timed until the page shows
 * their full count and some hotspots. All clocks run inside the page, which also makes the pointer
 * events itself, so that messages to the browser add nothing to the times.
 */
import { addSampleCases } from '../tests/cases/sample-cases.ts';
import { inDatabase } from '../tests/evidence/stored-items.ts';
import { storeManyPins } from '../tests/maps/many-map-items.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { median, report } from './measure.ts';

const POINTS = 100_000;
const FRAMES = 200;
const ROUNDS = 9;

const ends: (() => unknown)[] = [];
const { page, workspace } = await openSignedIn({ after: (end) => ends.push(end as () => unknown) });
const { fraud } = await addSampleCases(page);
inDatabase(workspace, (db) => {
  storeManyPins(db, fraud, POINTS);
  // Without map data, only pins of maps that were once locked over some have a place.
  db.prepare(`
    INSERT INTO case_map_artifacts
      (id, case_id, workspace_id, lock_sequence, scene_json, png_relative_path, png_sha256, png_size_bytes, actor, created_at)
    SELECT 'lock', case_id, id, 1, '{"source":{"datasetId":"world"}}', 'map-snapshots/lock.png', :hash, 9, 'Ada', created_at
    FROM case_map_workspaces WHERE case_id = :fraud`).run({ fraud, hash: 'a'.repeat(64) });
});
await page.click('#nav-global-heatmap');
// The count is compared as plain digits, '100000', so a page that grouped them would keep this
// waiting until it times out.
await page.waitForFunction(
  (points) => document.getElementById('ghm-points')?.textContent === String(points),
  {},
  POINTS,
);
await page.waitForFunction(() => document.getElementById('ghm-hotspots')?.textContent !== '0');

/** The time from each frame to the next while the map follows the pointer. */
const framesWhilePanning = (): Promise<number[]> =>
  page.evaluate(async (frames) => {
    const canvas = document.getElementById('ghm-heat-layer') as HTMLCanvasElement;
    const { left, top } = canvas.getBoundingClientRect();
    canvas.setPointerCapture = () => {}; // The browser knows of no such pointer.
    // The pointer goes one pixel a frame, to the left and back: it starts at 300 from the edge, is
    // at 200 in frame 100 and ends at 300 again, so a run leaves the map where it was.
    const point = (type: string, frame: number) =>
      canvas.dispatchEvent(
        new PointerEvent(type, {
          clientX: left + 200 + Math.abs(100 - frame),
          clientY: top + 200,
          isPrimary: true,
          button: 0,
        }),
      );
    point('pointerdown', 0);
    const times: number[] = [];
    // The promise resolves with the timestamp of the frame, so the first difference already spans
    // a whole frame.
    let last = await new Promise<number>(requestAnimationFrame);
    for (let frame = 0; frame < frames; frame++) {
      point('pointermove', frame);
      const now = await new Promise<number>(requestAnimationFrame);
      times.push(now - last);
      last = now;
    }
    point('pointerup', frames);
    return times;
  }, FRAMES);

/** Milliseconds until the heat of another zoom or radius is drawn. Each of the two changes the size of its cells. */
const timeChange = (change: 'zoom' | 'radius', round: number): Promise<number> =>
  page.evaluate(
    async (kind, isOdd) => {
      // Kept to be called by the replacement and put back afterwards; otherwise each round would
      // wrap the function of the round before.
      const { drawImage } = CanvasRenderingContext2D.prototype;
      const painted = new Promise<void>((resolve) => {
        let before: unknown;
        CanvasRenderingContext2D.prototype.drawImage = function (...given: unknown[]) {
          // The first image drawn after the change is taken for the old heat, and the first
          // different one for the new. This relies on the old heat being drawn at least once more,
          // and on no other image being drawn meanwhile on a canvas of the page.
          before ??= given[0];
          if (given[0] !== before) resolve();
          Reflect.apply(drawImage, this, given);
        };
      });
      const start = performance.now();
      if (kind === 'zoom') document.getElementById(isOdd ? 'ghm-zoom-in' : 'ghm-zoom-out')?.click();
      else {
        const slider = document.getElementById('ghm-radius') as HTMLInputElement;
        // Two values in turn, so that every round really changes something; setting the one
        // already in use would bring no new heat to wait for.
        slider.value = isOdd ? '50' : '80';
        slider.dispatchEvent(new Event('input', { bubbles: true }));
      }
      await painted;
      CanvasRenderingContext2D.prototype.drawImage = drawImage;
      return performance.now() - start;
    },
    change,
    round % 2 === 1,
  );

// A first run whose times are dropped, so that work done only once does not count.
await framesWhilePanning();
/**
 * Without the comparison, sort would order the numbers as text, with 100 before 20. Of the 200
 * sorted times, index 190 is reported, which leaves nine longer ones.
 */
const times = (await framesWhilePanning()).sort((one, other) => one - other);
report('a frame while panning, 95 %', times[Math.floor(0.95 * FRAMES)] ?? 0, 20, 'ms, with 100,000 points');
for (const change of ['zoom', 'radius'] as const) {
  const waits: number[] = [];
  for (let round = 0; round < ROUNDS; round++) waits.push(await timeChange(change, round));
  report(`heat after another ${change}`, median(waits), 150, 'ms, with 100,000 points');
}
for (const end of ends) await end();
