/*
 * Lets tests run the export handler on a real workspace with a fake window, dialogs and printer,
 * and then read the package it wrote. Registration hands the handler to `attach`, and `ask` and
 * `save` call it from there. During an export the fakes record steps, dialogs and message boxes in
 * arrays, and call the hooks. These are looked up at each call, so a test can replace them between
 * exports or while one is running.
 */
import fs from 'node:fs';
import { dirname, join } from 'node:path';
import type { TestContext } from 'node:test';
import { listTree } from '../../../../../tests/list-tree.ts';
import { readZip } from '../../../../../tests/read-zip.ts';
import type { FullExportAnswer, SavedPackage } from '../../../shared/packages/full-export.ts';
import type { ExportManifest } from '../../../shared/packages/manifest.ts';
import type { Html } from '../../../shared/reports/html.ts';
import type { MessageBox } from '../../../shell/shell.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import { createIpcMutationService } from '../../ipc-mutation-service.ts';
import { openOriginalsWorkspace } from '../../outputs/originals/test-originals.ts';
import { createSettingsResolver } from '../../workspace/settings-resolver.ts';
import { createExportPlanningService } from '../export-planning-service.ts';
import { registerFullExportPackageHandler } from './full-export-package-handler.ts';

/** For tests: `case:exportFull` on a real workspace. The "PDF" that its printer returns is the document's HTML. */
export function openPackageWorkspace(t: Pick<TestContext, 'after'>, root?: string) {
  const workspace = openOriginalsWorkspace(t, root);
  const { db, state, call, outputFolder, context } = workspace;
  /** Tests change these. `folder` answers the destination dialog; '' cancels it. */
  const hooks = {
    folder: outputFolder,
    button: 1,
    onChoose() {},
    onStep(_step: string) {},
    duringPrint() {},
  };
  const [steps, dialogs, boxes] = [[] as string[], [] as unknown[], [] as MessageBox[]];
  // Stays empty until `attach` copies the registered handlers into it.
  const handlers: Record<string, (payload: object, call: unknown) => Promise<FullExportAnswer>> = {};
  const ensureDb = () => db;
  const settings = createSettingsResolver({
    ensureDb,
    getDefaultEvidenceRoot: () => state.evidenceRoot,
    getDataDir: () => context.dataDir,
  });

  function send(_event: string, { currentStep }: { currentStep: string }): void {
    steps.push(currentStep);
    hooks.onStep(currentStep);
  }
  // The hook runs before the document is returned, so an exception in it rejects the print job.
  async function printHtml(document: string | Html) {
    hooks.duringPrint();
    return Buffer.from(String(document));
  }
  async function showOpenDialog(dialog: unknown) {
    dialogs.push(dialog);
    // Runs before `hooks.folder` is read, so the hook can still change or cancel the answer to
    // this very dialog.
    hooks.onChoose();
    return { canceled: !hooks.folder, filePaths: [hooks.folder] };
  }
  async function showMessageBox(box: MessageBox) {
    boxes.push(box);
    return hooks.button;
  }
  Object.assign(call.request.window, { send });
  registerFullExportPackageHandler({
    ...context,
    shell: { dialogs: { showOpenDialog, showMessageBox } },
    attach: (_table: unknown, given: object) => Object.assign(handlers, given),
    printer: { createPdfRenderSession: () => ({ printHtml, async dispose() {} }), warmUp() {} },
    exportPlanning: createExportPlanningService({ ensureDb, settings }),
    results: createIpcMutationService({ ensureDb, logger: logFor('test') }),
  } as never);

  // `payload` is spread last, so a test can override `caseId` or the whole `options` object.
  const ask = (options: object = {}, payload: object = {}) =>
    handlers['case:exportFull']?.({ caseId: 1, options, ...payload }, call) as Promise<FullExportAnswer>;
  // Narrows the type only: an answer that is not a saved package is passed on unchecked.
  const save = (options?: object, payload?: object) => ask(options, payload) as Promise<SavedPackage>;
  // Hidden names are listed too, which is how `building` finds the folder with `.partial-` in its
  // name during an export.
  const published = () => fs.readdirSync(outputFolder).sort();
  /** A path in the hidden build folder of the running export. */
  const building = (...names: string[]) =>
    join(outputFolder, String(published().find((name) => name.includes('.partial-'))), ...names);
  return { ...workspace, hooks, steps, dialogs, boxes, ask, save, published, building };
}

export type PackageWorkspace = ReturnType<typeof openPackageWorkspace>;

/** Reads a folder package or a plain ZIP. */
export function readPackage(path: string) {
  // A ZIP is unpacked beside itself: `Case.zip` goes to `Case.zip.extracted`, which later listings
  // of that directory will include. A folder package is read where it is.
  const folder = path.endsWith('.zip') ? `${path}.extracted` : path;
  for (const [name, content] of folder === path ? [] : readZip(path)) {
    // A name that ends in a slash is a directory. For a file the parent is made first, so
    // `Manifest/manifest.json` works even if the ZIP has no earlier entry for `Manifest/`.
    fs.mkdirSync(name.endsWith('/') ? join(folder, name) : dirname(join(folder, name)), { recursive: true });
    if (!name.endsWith('/')) fs.writeFileSync(join(folder, name), content);
  }
  // The names are listed once, here, while `text`, `manifest` and `notice` read the disk again at
  // each call.
  const names = listTree(folder);
  const text = (name: string) => fs.readFileSync(join(folder, name), 'utf8');
  return {
    names,
    files: names.filter((name) => fs.statSync(join(folder, name)).isFile()),
    text,
    manifest: (): ExportManifest => JSON.parse(text('Manifest/manifest.json')),
    notice: () => JSON.parse(text('Integrity_Notice.json')),
  };
}
