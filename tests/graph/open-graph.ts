/*
 * Brings up the real page script on a fake workspace that answers from a fresh database, so a test
 * can look at a network of its own making. It signs in, opens the first case and then the graph,
 * and returns the page with helpers that read the layout. Positions change while the layout moves,
 * so a test awaits `rest` before it relies on `placeOf`.
 */
import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { openQelDb } from '../../app/src/db/qel-db.ts';
import { newFolder, settled, tick } from '../open-app.ts';
import type { FakeAnswers } from '../page/fake-host.ts';
import { openWorkspace } from '../page/fake-workspace.ts';
import type { GraphTools } from '../page/graph-modules.ts';
import { openPageScript } from '../page/open-page-modules.ts';
import { ADMIN, signIn } from '../signed-in.ts';

declare global {
  /** Exists in the page that `openGraph` opens. */
  const graphTools: GraphTools;
}

/** Opens Link Analysis on the first of three cases, with a host whose networks the test chooses. */
export async function openGraph(t: Pick<TestContext, 'after'>, answers: FakeAnswers) {
  const db = openQelDb({ dbPath: join(newFolder('graph'), 'qel.sqlite') });
  const titles = ['Warehouse burglary', 'Stolen delivery van', 'Forklift accident'];
  for (const [index, title] of titles.entries()) db.createCase({ caseNo: `HO-2026-014${index + 1}`, title });
  // `answers` is spread last, so a test can also replace one of the default handlers by naming its
  // channel.
  const page = await openPageScript(
    t,
    'graph-modules',
    openWorkspace({
      'cases:list': () => db.listCases(),
      'case:getBundle': ({ caseId }) => db.getCaseBundle(Number(caseId)),
      'caseEntityPhoto:get': () => ({ dataUri: '' }),
      ...answers,
    }),
  );
  await signIn(page, ADMIN);
  // The order matters: the case has to be open before the graph is entered.
  for (const control of ['#nav-cases', '#allcases-tbody [data-case-id="1"]', '#nav-graph']) {
    await page.waitForSelector(control);
    await page.click(control);
    await settled(page);
  }

  /** Lets everything come to rest: the nodes and the view. */
  async function rest(): Promise<void> {
    await settled(page);
    await tick(page, 1000);
    await page.evaluate(async () => {
      const { motion } = graphTools;
      // The view is compared by identity, so it must have become the target object itself, not
      // just equal it.
      do await new Promise(requestAnimationFrame);
      while (motion.strength || motion.view !== motion.target);
      await new Promise(requestAnimationFrame);
    });
  }
  return {
    page,
    rest,
    placeOf: (id: string) =>
      page.evaluate((wanted) => {
        const place = graphTools.placesOfNodes()[wanted];
        if (!place) throw new Error(`The network has no ${wanted}.`);
        return place;
      }, id),
  };
}
