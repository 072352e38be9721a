import fs from 'node:fs';
import { dirname, join } from 'node:path';
import type { AttachHandlers, Call } from '../access/call.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { openExportWorkspace } from '../outputs/test-export.ts';
import { createLongWrites } from '../workspace/long-writes.ts';
import { registerReconArea } from './register.ts';

/** For tests: the reconstruction channels on a real workspace, with session 1 of case 1. A "PDF" is its HTML. */
export async function openReconWorkspace(root?: string) {
  const workspace = openExportWorkspace(root);
  const { context, call, db, outputFolder } = workspace;
  const filePaths: string[] = [];
  Object.assign(context.shell.dialogs, { showOpenDialog: async () => ({ filePaths: filePaths.splice(0) }) });
  Object.assign(context.caseDb, { dbPath: db.dbPath });
  /** What the window was told and may load. */
  const [sent, granted]: [object[], string[]] = [[], []];
  Object.assign(call.request.window, {
    send: (_event: string, data: object) => sent.push(data),
    grantFile: (path: string) => granted.push(path),
  });
  const handlers: Record<string, (payload: object, call: Call) => unknown> = {};
  const attach = ((_table: object, given: object) => Object.assign(handlers, given)) as AttachHandlers;
  const longWrites = createLongWrites();
  const printer = { printHtml: async (document: string) => Buffer.from(document) };
  const stops: (() => Promise<unknown>)[] = [];
  const beforeQuit = (stop: () => Promise<unknown>) => stops.push(stop);
  const services = { attach, longWrites, printer, beforeQuit };
  registerReconArea({ ...context, ...services } as unknown as IpcHandlerContext);

  // biome-ignore lint/suspicious/noExplicitAny: tests compare the answers as a whole
  const ask = async (verb: string, payload: object = {}): Promise<any> =>
    handlers[`recon:${verb}`]?.({ sessionId: 1, ...payload }, call);
  if (!db.getReconSession(1)) await ask('sessionCreate', { caseId: 1, payload: { title: 'Night' } });

  const assets = join(context.dataDir, 'recon-assets');
  return {
    ...workspace,
    longWrites,
    quit: () => Promise.all(stops.map((stop) => stop())),
    sent,
    granted,
    ask,
    /** Answers the next open dialog with a new file. */
    choose(name: string, content: string | Uint8Array): string {
      const path = join(dirname(outputFolder), name);
      fs.writeFileSync(path, content);
      filePaths.push(path);
      return path;
    },
    /** The names of the originals that are kept, hidden ones included. */
    originals: () =>
      (fs.existsSync(assets) ? fs.readdirSync(assets, { recursive: true, withFileTypes: true }) : [])
        .filter((entry) => entry.isFile() && entry.name !== '.qel-managed')
        .map(({ name }) => name),
  };
}

export type ReconWorkspace = Awaited<ReturnType<typeof openReconWorkspace>>;
