import { openGraph } from '../tests/graph/open-graph.ts';
import { sampleNetwork } from '../tests/graph/sample-network.ts';
import { timeFrames } from './frame-times.ts';
import { report } from './measure.ts';

const MEASURED_MS = 2500;
const SETTLING_MS = 900;
const LIMIT = 20;

const ends: (() => unknown)[] = [];
let records = 2500;
const { page, placeOf } = await openGraph(
  { after: (end) => ends.push(end as () => unknown) },
  { 'graph:getCaseData': () => sampleNetwork(records) },
);
await page.setViewport({ width: 1360, height: 860 });

const frameTime = (duration: number, work: () => Promise<unknown>) => timeFrames(page, duration, work);

const nothing = () => new Promise((resolve) => setTimeout(resolve, 50));
const show = (name: string, figure: number) => report(name, figure, LIMIT, 'ms for 95 % of the frames');

/** Loads a network of this size. The recording begins when it is there. */
async function load(count: number): Promise<number> {
  records = count;
  await page.evaluate(async (nodes) => {
    document.querySelector<HTMLElement>('#graph-modes > [data-mode="case"]')?.click();
    while (graphTools.graph.network.nodes.length <= nodes) await new Promise(requestAnimationFrame);
  }, count);
  return frameTime(SETTLING_MS, nothing);
}

show('2,500 nodes settle', await load(2500));

const node = await placeOf('file_100000');
await page.mouse.move(node.x, node.y);
await page.mouse.down();
let turn = 0;
const moveAround = async () => {
  turn += 0.1;
  await page.mouse.move(600 + 200 * Math.cos(turn), 450 + 200 * Math.sin(turn));
};
show('2,500 nodes, one dragged', await frameTime(MEASURED_MS, moveAround));
await page.mouse.up();

const zoom = async () => {
  turn += 1;
  await page.mouse.wheel({ deltaY: turn % 40 < 20 ? -100 : 100 });
  await nothing();
};
show('2,500 nodes, zoomed', await frameTime(MEASURED_MS, zoom));

await load(10_000);
await new Promise((resolve) => setTimeout(resolve, 3000));
await page.mouse.move(600, 200);
await page.mouse.down();
show('10,000 nodes, panned', await frameTime(MEASURED_MS, moveAround));
await page.mouse.up();

const home = await placeOf('case_1');
await page.mouse.click(home.x, home.y);
await nothing();
show('10,000 nodes, the case selected', await frameTime(MEASURED_MS, nothing));
for (const end of ends) await end();
await page.browser().close();
