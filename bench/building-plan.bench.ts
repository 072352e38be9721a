/*
 * Measures how soon a very large building plan appears on the map, and how long the page stands
 * still while it loads. A generated image is imported into a sample case, then the map is opened
 * and left again several times. The time until the plan shows is divided by the time ffmpeg needs
 * to decode the same image, which makes the result depend less on the machine.
 */
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { PLACEMENT } from '../app/src/ipc/maps/test-map-workspace.ts';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { MAP_DEFAULT_VIEW } from '../app/src/shared/maps/fitted-view.ts';
import { addSampleCases, openCase } from '../tests/cases/sample-cases.ts';
import { newFolder, settled } from '../tests/open-app.ts';
import { openSignedIn } from '../tests/signed-in.ts';
import { median, report, timed } from './measure.ts';

declare const qelApi: QelApi;

const ROUNDS = 3;

const plan = join(newFolder('plan'), 'plan.jpg');
const ffmpeg = (...options: string[]) => execFileSync('ffmpeg', ['-v', 'error', ...options]);
// One frame of a test pattern, 108 million pixels in size.
ffmpeg('-f', 'lavfi', '-i', 'testsrc2=s=12000x9000', '-frames:v', '1', '-q:v', '5', plan);

const { lat, lng } = MAP_DEFAULT_VIEW;
/**
 * `openSignedIn` hands its clean-up functions to `after`; they are kept here and run at the very
 * end.
 */
const ends: (() => unknown)[] = [];
const { page } = await openSignedIn(
  { after: (end) => ends.push(end as () => unknown) },
  { dialogs: [[plan]] },
);
const { fraud } = await addSampleCases(page);
// Centred on the map's default view, so the plan lies under the pixel that `showPlan` probes. Full
// opacity lets that pixel pass the test for alpha.
await page.evaluate((id, placement) => qelApi.caseMapPlansImport(id, placement), fraud, {
  ...PLACEMENT,
  centerLat: lat,
  centerLng: lng,
  edgeLat: lat,
  edgeLng: lng + 0.01,
  opacity: 1,
});
await openCase(page, 'Invoice');

/** Opens the map. Returns when the plan was visible, and the longest time without a frame while it loaded. */
const showPlan = () =>
  page.evaluate(async () => {
    const canvas = document.getElementById('maps-items') as HTMLCanvasElement;
    canvas.getContext('2d')?.reset(); // It still shows the plan of the last round.
    const start = performance.now();
    document.getElementById('nav-maps')?.click();
    // These frames count towards the time until visible, but not towards the longest pause.
    for (let frame = 0; frame < 3; frame++) await new Promise(requestAnimationFrame);
    let [last, longest] = [performance.now(), 0];
    const isVisible = () => {
      if (!canvas.checkVisibility()) return false;
      // A pixel slightly right of and below the middle.
      const [x, y] = [canvas.width / 2 + 40, canvas.height / 2 + 40];
      // Reads the pixel's alpha, from 0 to 255; a cleared canvas gives 0.
      return (canvas.getContext('2d')?.getImageData(x, y, 1, 1).data[3] ?? 0) > 250;
    };
    while (!isVisible()) {
      await new Promise(requestAnimationFrame);
      longest = Math.max(longest, performance.now() - last);
      last = performance.now();
    }
    // `last` is the moment of the final frame, taken before the check that found the plan.
    return { visible: last - start, longest };
  });

const ratios: number[] = [];
const pauses: number[] = [];
// Runs `ROUNDS` + 1 times, as round 0 is only a warm-up.
for (let round = 0; round <= ROUNDS; round++) {
  const decoding = await timed(() => ffmpeg('-i', plan, '-f', 'null', '-'));
  const { visible, longest } = await showPlan();
  // Leaves the map, so that the next round has to open it again.
  await page.click('#nav-dashboard');
  await settled(page);
  if (!round) continue; // The view's own files load only once.
  // A plan visible after 900 ms that ffmpeg decodes in 600 ms gives 1.5.
  ratios.push(visible / decoding);
  pauses.push(longest);
}
report('building plan, visible', median(ratios), 2, 'ffmpeg -i plan.jpg -f null -');
report('building plan, longest pause of the page', median(pauses), 100, 'milliseconds');

for (const end of ends) await end();
