import assert from 'node:assert/strict';
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { recoverInterruptedRestore } from '../../app/src/ipc/backup/restore/recovery.ts';
import { registerIpcHandlers } from '../../app/src/ipc/handlers.ts';
import { openOfflineMaps } from '../../app/src/ipc/maps/open-offline-maps.ts';
import { PLACEMENT, pngOf, VIEW } from '../../app/src/ipc/maps/test-map-workspace.ts';
import { mainDocument } from '../../app/src/ipc/workspace/main-window.ts';
import { openMaps } from '../../app/src/maps/open-maps.ts';
import type { Answerer, PageRequest, PictureArea, Shell } from '../../app/src/shell/shell.ts';
import { appLocalPaths } from '../../app/src/utils/app-local-paths.ts';
import { launchOptions } from '../../app/src/utils/launch-options.ts';
import { getSharedDataDir } from '../../app/src/utils/workspace/shared-data-path.ts';
import { bytesOf, RED } from '../cases/photos.ts';
import { newFolder } from '../open-app.ts';
import { ADMIN, addUser } from '../signed-in.ts';

/** Makes `home` the user's own folder, with the workspace in it. Returns the data folder. */
export function useHome(home: string): string {
  process.env.XDG_CONFIG_HOME = process.env.LOCALAPPDATA = home;
  Object.assign(launchOptions, { workspace: appLocalPaths().root }); // Windows has one for the whole computer.
  return getSharedDataDir();
}

export interface RestoreHost {
  readonly dataDir: string;
  signIn(): Promise<void>;
  /** What the host has done to start anew. */
  readonly restarts: readonly string[];
  // biome-ignore lint/suspicious/noExplicitAny: tests compare the answers as a whole
  ask(channel: string, payload?: object): Promise<any>;
  /** The files that the next dialogs return. */
  choose(...paths: readonly string[]): void;
  close(): Promise<void>;
  /** Returns the host that takes this one's place, with the administrator signed in. */
  restart(): Promise<RestoreHost>;
}

/** The host without a browser: every channel, from the door on, of the workspace in `home`. One at a time. */
export async function openRestoreHost(home: string): Promise<RestoreHost> {
  const dataDir = useHome(home);
  mkdirSync(dataDir, { recursive: true });
  await recoverInterruptedRestore(dataDir);
  await addUser(join(dataDir, '..'), ADMIN);

  const answerers = new Map<string, Answerer>();
  const files: string[] = [];
  const restarts: string[] = [];
  const window = { isClosed: false, send() {}, on: () => () => {} };
  const shell = {
    channels: { handle: (channel: string, answer: Answerer) => void answerers.set(channel, answer) },
    windows: [window],
    dialogs: {
      // Every file that is chosen by then: an import can take many.
      showOpenDialog: async () => ({ canceled: !files.length, filePaths: files.splice(0) }),
      showSaveDialog: async () => ({ canceled: !files.length, filePath: files.splice(0, 1)[0] ?? '' }),
    },
    openPicturePage: async () => ({
      async evaluate() {},
      takePicture: async ({ width, height }: PictureArea) => pngOf(width, height),
      async close() {},
    }),
    relaunchAtExit: () => void restarts.push('relaunch'),
  } as unknown as Shell;
  const services = registerIpcHandlers({
    shell,
    dataDir,
    localStateDir: join(dataDir, '..'),
    maps: openMaps(shell, undefined, openOfflineMaps(dataDir)),
    quit: () => void restarts.push('quit'),
  });
  const request = { window, frame: 'main', url: pathToFileURL(mainDocument).href } as unknown as PageRequest;
  // biome-ignore lint/suspicious/noExplicitAny: tests compare the answers as a whole
  const send = async (channel: string, payload: object = {}): Promise<any> =>
    answerers.get(channel)?.(request, payload);
  let token = '';
  async function signIn(): Promise<void> {
    ({ token } = await send('auth:login', ADMIN));
    await send('qel:bootstrap', { token });
  }
  await signIn();
  async function close(): Promise<void> {
    await services.stopPendingWork();
    services.closeDb();
    services.closeSystemLogDb();
    services.closeAuthDb();
  }
  return {
    dataDir,
    signIn,
    restarts,
    ask: (channel, payload = {}) => send(channel, { token, ...payload }),
    choose: (...paths) => void files.push(...paths),
    close,
    async restart() {
      await close();
      return openRestoreHost(home);
    },
  };
}

export function writeFile(path: string, content: string | Uint8Array): string {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, content);
  return path;
}

/** A case with every kind of file that a workspace can hold. */
export async function fillWorkspace({ ask, choose, dataDir }: RestoreHost): Promise<void> {
  const folder = newFolder('originals');
  const { caseId } = await ask('case:create', { title: 'Night round', autoCaseNumber: true });
  choose(writeFile(join(folder, 'van.txt'), 'a white van'));
  await ask('evidence:add', { caseId });
  const { evidenceId } = await ask('evidence:addPhysicalItem', { caseId, description: 'Phone' });
  choose(writeFile(join(folder, 'phone.png'), bytesOf(RED)));
  await ask('evidence:attachImage', { caseId, evidenceId });
  choose(writeFile(join(folder, 'receipt.txt'), 'received'));
  await ask('evidence:attachFile', { caseId, evidenceId });
  choose(writeFile(join(folder, 'letter.txt'), 'I saw a van.'));
  const statement = { providerName: 'Mia Holt', statementForm: 'Witness', takenAt: '2025-03-04T09:15-05:00' };
  await ask('statement:attachOriginal', { caseId, payload: statement });
  choose(writeFile(join(folder, 'yard.png'), pngOf(30, 20)));
  await ask('caseMapPlans:import', { caseId, payload: PLACEMENT });
  await ask('caseMapState:set', { caseId, payload: { ...VIEW, locked: true } });
  writeFile(join(dataDir, 'exports', 'list.csv'), 'van');
}

export async function backUp({ ask, choose }: RestoreHost): Promise<string> {
  const zipPath = join(newFolder('backup'), 'backup.zip');
  choose(zipPath);
  assert.equal((await ask('db:backup')).ok, true);
  return zipPath;
}
