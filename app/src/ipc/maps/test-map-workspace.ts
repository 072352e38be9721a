import fs from 'node:fs';
import { dirname, join } from 'node:path';
import { crc32, deflateSync } from 'node:zlib';
import type { MapPageOptions } from '../../maps/map-page.ts';
import type { MapState } from '../../shared/cases/map-records.ts';
import { setOfflineState } from '../../shared/maps/provider-policy.ts';
import type { Html } from '../../shared/reports/html.ts';
import type { PictureArea } from '../../shell/shell.ts';
import { MANAGED_MARKER_FILE } from '../../utils/storage/managed-storage.ts';
import type { AttachHandlers, Call } from '../access/call.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { openExportWorkspace } from '../outputs/test-export.ts';
import type { PdfRenderOptions } from '../reports/pdf-printer.ts';
import { registerGlobalHeatExportHandler } from './heat/export-handler.ts';
import { registerIncidentMapLockHandler } from './lock/lock-handler.ts';
import { registerMapHandlers } from './map-handlers.ts';
import { registerIncidentMapExportHandler } from './notes/export-handler.ts';
import { registerMapPlanHandlers } from './plan-handlers.ts';

/**
 * The edge point lies 0.001 degrees east of the center, on the same latitude.
 */
export const PLACEMENT = {
  name: 'Ground floor',
  centerLat: 49.28,
  centerLng: -123.12,
  edgeLat: 49.28,
  edgeLng: -123.119,
  opacity: 0.7,
  minZoom: 2,
  maxZoom: 19,
  viewMode: 'geographic',
};

/** What the page shows when it asks for a lock. */
export const VIEW = { lat: 49.28, lng: -123.12, zoom: 15, width: 1000, height: 500 };

/**
 * Lays out a chunk as length, type, data and checksum, four bytes each but for the data. The type
 * must have four characters. The length counts the data alone, so an empty `IEND` has length 0 and
 * takes 12 bytes.
 */
export function pngChunk(type: string, data = Buffer.alloc(0)): Buffer {
  const chunk = Buffer.alloc(data.length + 12);
  chunk.writeUInt32BE(data.length);
  chunk.write(type, 4, 'latin1');
  data.copy(chunk, 8);
  // The checksum covers type and data, but not the length.
  chunk.writeUInt32BE(crc32(chunk.subarray(4, -4)), data.length + 8);
  return chunk;
}

/** A white picture in one bit per pixel. */
export function pngOf(width: number, height: number): Buffer {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width);
  header.writeUInt32BE(height, 4);
  // One bit per pixel. The bytes after it stay 0, which means grayscale without interlacing, so a
  // set bit is white.
  header[8] = 1;
  // Each row starts with a filter byte, 0 for none. A width of 30 needs 4 bytes of pixels, so the
  // row has 5, and 20 rows make 100 bytes before compression.
  const row = Buffer.alloc(1 + Math.ceil(width / 8), 0xff).fill(0, 0, 1);
  const pixels = deflateSync(Buffer.concat(Array.from({ length: height }, () => row)));
  const signature = Buffer.from('89504e470d0a1a0a', 'hex');
  return Buffer.concat([signature, pngChunk('IHDR', header), pngChunk('IDAT', pixels), pngChunk('IEND')]);
}

/** For tests: the map channels on real files, with map data. Case 1 has one map workspace. No browser decodes the images. */
export function openMapWorkspace(root?: string) {
  const workspace = openExportWorkspace(root);
  const { context, call, db, outputFolder } = workspace;
  setOfflineState({ enabled: false });
  // A root whose database already has a map workspace for case 1 keeps it and gets no second one.
  if (!db.listMapWorkspaces(1).length) db.createMapWorkspace(1, { name: 'Yard', actor: 'Ana' });

  const granted: string[] = [];
  const sent: object[] = [];
  // Changes the window of the same `call` that `ask` hands to the handlers. The name of a sent
  // event is dropped.
  Object.assign(call.request.window, {
    grantFile: (path: string) => granted.push(path),
    send: (_event: string, data: object) => sent.push(data),
  });
  const dialog = { filePaths: [] as string[], whileOpen: (): unknown => undefined };
  async function showOpenDialog() {
    await dialog.whileOpen();
    // Read only after the hook has ended, so `whileOpen` can still change the choice.
    return { filePaths: dialog.filePaths };
  }
  Object.assign(context.shell.dialogs, { showOpenDialog });
  Object.assign(context.shell, { openPicturePage: async () => ({ async evaluate() {}, async close() {} }) });
  /** Tests change these: what happens while the browser draws a map, and the picture that it gives. */
  const browser = { whileDrawing: (_page: MapPageOptions): unknown => undefined, takePicture: pngOf };
  async function openMapPage(page: MapPageOptions) {
    await browser.whileDrawing(page);
    // Looks up `browser.takePicture` at each call, so a test may replace it even after the page is
    // open.
    const takePicture = async ({ width, height }: PictureArea) => browser.takePicture(width, height);
    return { takePicture, async close() {} };
  }
  /** What was asked of the printer, whose PDF is the document's text. */
  const printed: PdfRenderOptions[] = [];
  async function printHtml(document: string | Html, options: PdfRenderOptions) {
    printed.push(options);
    return Buffer.from(String(document));
  }
  const saveDialog = { whileOpen: (): unknown => undefined };
  // Taken before the replacement below, which would otherwise call itself.
  const { showSaveDialog } = context.shell.dialogs;
  Object.assign(context.shell.dialogs, {
    async showSaveDialog(...given: Parameters<typeof showSaveDialog>) {
      await saveDialog.whileOpen();
      return showSaveDialog(...given);
    },
  });
  // Must precede the registration: the handlers get a shallow copy of the context, which would
  // miss a `maps` or `printer` set later.
  Object.assign(context, { maps: { openMapPage }, printer: { printHtml } });
  const handlers: Record<string, (payload: object, call: Call) => unknown> = {};
  // Ignores the channel table and gathers the handlers of all areas by name.
  const attach = ((_table: object, given: object) => Object.assign(handlers, given)) as AttachHandlers;
  for (const register of [
    registerMapHandlers,
    registerMapPlanHandlers,
    registerIncidentMapLockHandler,
    registerIncidentMapExportHandler,
    registerGlobalHeatExportHandler,
  ]) {
    register({ ...context, attach } as unknown as IpcHandlerContext);
  }

  // Case 1 is the default, and a `caseId` in the payload overrides it. A channel without a handler
  // gives undefined, not an error.
  const ask = async (channel: string, payload: object) =>
    (await handlers[channel]?.({ caseId: 1, ...payload }, call)) as {
      readonly mapState: MapState;
      readonly [member: string]: unknown;
    };
  const [planFolder, snapshotFolder] = ['map-plans', 'map-snapshots'].map((name) =>
    join(context.dataDir, name),
  ) as [string, string];
  /** Every file in a folder of the data folder, hidden ones included. */
  const filesIn = (folder: string) =>
    (fs.existsSync(folder) ? fs.readdirSync(folder, { recursive: true, withFileTypes: true }) : [])
      .filter((entry) => entry.isFile() && entry.name !== MANAGED_MARKER_FILE)
      .map((entry) => join(entry.parentPath, entry.name));

  return {
    ...workspace,
    ask,
    granted,
    sent,
    dialog,
    planFolder,
    // Writes the image beside the output folder, makes it the dialog's choice and imports it. The
    // choice stays set for later dialogs.
    importPlan(bytes = pngOf(30, 20), name = 'plan.png', placement: object = PLACEMENT) {
      const path = join(dirname(outputFolder), name);
      fs.writeFileSync(path, bytes);
      dialog.filePaths = [path];
      return ask('caseMapPlans:import', { payload: placement });
    },
    // Lists the folder anew at each call, so tests can compare before and after. A folder that
    // doesn't exist yet gives an empty list.
    planFiles: () => filesIn(planFolder),
    browser,
    printed,
    saveDialog,
    // Given members win over the defaults: `lockMap({ zoom: 12 })` keeps the rest of `VIEW` and
    // `locked: true`.
    lockMap: (given: object = {}) =>
      ask('caseMapState:set', { payload: { ...VIEW, locked: true, ...given } }),
    snapshotFolder,
    snapshotFiles: () => filesIn(snapshotFolder),
  };
}
