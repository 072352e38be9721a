import { join } from 'node:path';
import type { TestContext } from 'node:test';
import { openQelDb, type QelDb } from '../../app/src/db/qel-db.ts';
import type { AttachHandlers, Call } from '../../app/src/ipc/access/call.ts';
import type { IpcHandlerContext } from '../../app/src/ipc/handler-context.ts';
import { registerMapHandlers } from '../../app/src/ipc/maps/map-handlers.ts';
import type { MapItem, MapPoint } from '../../app/src/shared/cases/map-records.ts';
import type { Role } from '../../app/src/shared/channels/define.ts';
import { MAP_DEFAULT_VIEW } from '../../app/src/shared/maps/fitted-view.ts';
import { createMapFrame } from '../../app/src/shared/maps/map-frame.ts';
import { newFolder, settled } from '../open-app.ts';
import type { FakeAnswers } from '../page/fake-host.ts';
import { openWorkspace, signedIn } from '../page/fake-workspace.ts';
import { openPageModules } from '../page/open-page-modules.ts';
import { press } from '../settings/open-settings.ts';
import { ADMIN, signIn } from '../signed-in.ts';

/** A place on the map, in pixels from its top left corner. */
export type Place = readonly [x: number, y: number];

interface Options {
  readonly role?: Role;
  /** What the database holds when the map is opened. */
  readonly prepare?: (db: QelDb) => unknown;
}

/**
 * Opens the Incident Map of the first of two cases, with a real database behind a host that the test can slow down and
 * let refuse. The map shows the default view, so that each place on it has a known position.
 */
export async function openIncidentMap(
  t: Pick<TestContext, 'after'>,
  { role = 'admin', prepare }: Options = {},
) {
  const db = openQelDb({ dbPath: join(newFolder('maps'), 'qel.sqlite') });
  for (const title of ['Warehouse burglary', 'Stolen van']) db.createCase({ caseNo: title, title });
  prepare?.(db);

  const handlers: Record<string, (payload: object, call: Call) => unknown> = {};
  registerMapHandlers({
    attach: ((_table: object, given: object) => Object.assign(handlers, given)) as AttachHandlers,
    caseDb: { ensureDb: () => db } as IpcHandlerContext['caseDb'],
  });
  /** Runs before each change of a map. */
  const host: { hold: (channel: string) => unknown } = { hold: () => undefined };
  const answers: FakeAnswers = Object.fromEntries(
    Object.entries(handlers).map(([channel, answer]) => [
      channel,
      async (payload) => {
        await host.hold(channel);
        return answer(payload, { actor: 'Ada' } as Call);
      },
    ]),
  );
  const { page, notify } = await openPageModules(
    t,
    openWorkspace({
      'auth:login': () => signedIn({ role }),
      'auth:getSession': () => signedIn({ role }),
      'cases:list': () => db.listCases(),
      'case:getBundle': ({ caseId, mapWorkspaceId }) =>
        db.getCaseBundle(Number(caseId), { mapWorkspaceId: mapWorkspaceId ? String(mapWorkspaceId) : null }),
      ...answers,
    }),
  );
  await page.setViewport({ width: 1100, height: 700 });
  await signIn(page, ADMIN);

  async function openCase(caseId: number): Promise<void> {
    await press(page, '#nav-cases');
    await press(page, `#allcases-tbody [data-case-id="${caseId}"]`);
    await press(page, '#nav-maps');
  }
  await openCase(1);

  const canvas = await page.$eval('#maps-items', (element) => element.getBoundingClientRect().toJSON());
  const { toMap } = createMapFrame(MAP_DEFAULT_VIEW, canvas);
  const inWindow = ([x, y]: Place): Place => [canvas.left + x, canvas.top + y];

  return {
    page,
    db,
    host,
    notify,
    openCase,
    inWindow,
    /** What the database holds. */
    items: (caseId = 1): MapItem[] => db.listMapItems(caseId),
    pointAt: ([x, y]: Place): MapPoint => toMap({ x, y }),
    choose: (mode: string) => page.click(`#maps-mode-grid [data-mode="${mode}"]`),
    async click(place: Place): Promise<void> {
      await page.mouse.click(...inWindow(place));
      await settled(page);
    },
    /** With `isCancelled`, Escape is pressed before the release. */
    async drag(from: Place, to: Place, { isCancelled = false } = {}): Promise<void> {
      await page.mouse.move(...inWindow(from));
      await page.mouse.down();
      await page.mouse.move(...inWindow(to), { steps: 3 });
      if (isCancelled) await page.keyboard.press('Escape');
      await page.mouse.up();
      await settled(page);
    },
    /** The label of what lies here, as the pointer tells it. */
    async labelAt(place: Place): Promise<string> {
      const [x, y] = inWindow(place);
      await page.mouse.move(x, y + 1);
      await page.mouse.move(x, y);
      return page.$eval('#maps-items', ({ title }: Element & { readonly title?: string }) => title ?? '');
    },
  };
}

export type IncidentMap = Awaited<ReturnType<typeof openIncidentMap>>;
