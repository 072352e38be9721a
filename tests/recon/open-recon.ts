import type { TestContext } from 'node:test';
import type { QelDb } from '../../app/src/db/qel-db.ts';
import { openReconWorkspace, type ReconWorkspace } from '../../app/src/ipc/recon/test-recon.ts';
import { reconChannels } from '../../app/src/shared/channels/recon.ts';
import { settled } from '../open-app.ts';
import { openPageWith } from '../page/fake-host.ts';
import { openWorkspace } from '../page/fake-workspace.ts';
import { ADMIN, signIn } from '../signed-in.ts';

/**
 * Opens Timeline Reconstruction on a log that the test writes. The page asks the real handlers, whose requests are kept
 * in `sent`; one that the test puts into `refusals` is refused with that sentence, and one in `holds` waits for it.
 */
export async function openRecon(
  t: Pick<TestContext, 'after'>,
  {
    log,
    prepare,
  }: {
    readonly log: string;
    readonly prepare?: (db: QelDb, workspace: ReconWorkspace) => unknown;
  },
) {
  const workspace = await openReconWorkspace();
  const { ask, choose, db, quit } = workspace;
  t.after(quit);
  choose('doors.csv', log);
  const { sourceId } = await ask('sourceAdd', { category: 'access' });
  await ask('parseSource', { sourceId });
  await prepare?.(db, workspace);

  const sent: { readonly verb: string; readonly payload: object }[] = [];
  const refusals: Record<string, string> = {};
  const holds: Record<string, Promise<void>> = {};
  const answers = Object.values(reconChannels).map(({ name }) => {
    const verb = name.replace('recon:', '');
    const answer = async ({ token: _, ...payload }: Record<string, unknown>) => {
      sent.push({ verb, payload });
      await holds[verb];
      if (refusals[verb]) throw new Error(refusals[verb]);
      return ask(verb, payload);
    };
    return [name, answer] as const;
  });
  const { page, notify } = await openPageWith(
    t,
    openWorkspace({
      'cases:list': () => db.listCases(),
      'case:getNewestLogId': ({ caseId }) => db.getNewestLogId(Number(caseId)),
      'case:getOthersChanges': ({ caseId, ...wanted }) =>
        db.getOthersChanges(Number(caseId), { actor: ADMIN.username, sinceLogId: 0, ...wanted }),
      'case:getBundle': ({ caseId }) => db.getCaseBundle(Number(caseId)),
      'caseEntityPhoto:get': () => ({ dataUri: '' }),
      ...Object.fromEntries(answers),
    }),
  );
  await page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'reduce' }]);
  await page.setViewport({ width: 1360, height: 900 });
  await signIn(page, ADMIN);
  for (const control of [
    '#nav-cases',
    '#allcases-tbody [data-case-id="1"]',
    '#nav-recon',
    '#recon-tab-align',
  ]) {
    await page.waitForSelector(control);
    await page.click(control);
    await settled(page);
  }
  return { page, notify, db, sent, refusals, holds, choose };
}
