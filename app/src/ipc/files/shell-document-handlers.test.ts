/*
 * Registers the real handlers on a stub host and calls them as the page would. `openHost` takes
 * the function that stands in for both shell calls, so a test can record the paths, read the
 * files, reveal for real or fail. The answers show which paths reach the shell and how failures
 * are worded.
 */
import assert from 'node:assert/strict';
import { mkdirSync, mkdtempSync, readFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { revealPath } from '../../shell/desktop.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { registerShellDocumentHandlers } from './shell-document-handlers.ts';

function openHost(handOver: (path: string) => unknown) {
  const dataDir = mkdtempSync(join(tmpdir(), 'documents-'));
  const handlers: Record<string, (payload: object) => Promise<{ ok: boolean; error?: string }>> = {};
  registerShellDocumentHandlers({
    // The handlers are attached in two tables, so the second must be merged into the first, not
    // replace it.
    attach: (_table: object, given: object) => Object.assign(handlers, given),
    shell: { openPath: handOver, revealPath: handOver },
    dataDir,
    settings: { getConfiguredEvidenceRoot: () => join(dataDir, 'evidence') },
    caseDb: { ensureDb: () => ({ isPackagePath: () => false, isEvidencePathRecorded: () => false }) },
  } as unknown as IpcHandlerContext);
  return {
    dataDir,
    reveal: (filePath: unknown) => handlers['exports:reveal']?.({ filePath }),
    open: (docId: unknown) => handlers['legal:openDocument']?.({ docId }),
  };
}

test('the file manager is shown only what the workspace manages', async () => {
  const shown: string[] = [];
  const { dataDir, reveal } = openHost((path) => shown.push(path));
  const exportsFolder = join(dataDir, 'exports');
  mkdirSync(exportsFolder);
  // A blank path counts as done without reaching the shell, which is why `shown` holds a single
  // entry at the end.
  assert.deepEqual(await reveal(' '), { ok: true });
  // This resolves to the data folder itself, which may not be shown although the exports folder
  // inside it may.
  assert.match((await reveal(`${exportsFolder}/..`))?.error ?? '', /^Reveal is only available/);
  assert.deepEqual(await reveal(` ${exportsFolder} `), { ok: true });
  assert.deepEqual(shown, [exportsFolder]);
});

test('a missing file is named as such, but nobody learns whether a file elsewhere exists', async () => {
  const { dataDir, reveal } = openHost(revealPath);
  const missing = await reveal(join(dataDir, 'evidence', 'C-1', 'a.jpg'));
  assert.deepEqual(missing, { ok: false, error: 'The file no longer exists at its place.' });
  // The first path is missing and the second exists, yet both get the same answer.
  assert.deepEqual(await reveal(join(dataDir, 'none')), await reveal(dataDir));
});

test('the build holds the legal documents and the help text, and no other file can be opened', async () => {
  const texts: string[] = [];
  const { open } = openHost((path) => texts.push(readFileSync(path, 'utf8')));
  for (const id of [' EULA ', 'tos', 'privacy', 'support', 'third-party', 'forgotten-passphrase'])
    assert.ok((await open(id))?.ok, id);
  // One id tries to climb out of the folder, one names a property that every plain object
  // inherits, and one is no string at all.
  for (const id of ['../../main.js', 'constructor', {}])
    assert.match((await open(id))?.error ?? '', /not available/);
  // Six different texts mean that no two ids lead to the same document.
  assert.equal(new Set(texts).size, 6);
  // Index 4 is `third-party`, by the order of the ids above.
  assert.match(texts[4] ?? '', /^node-addon-api \d/m, 'a package that ships through another');
  assert.doesNotMatch(texts[4] ?? '', /^puppeteer-core /m);

  // A viewer that fails must come back as a refusal with its message, not as a rejected call.
  const withoutViewer = openHost(() => Promise.reject(new Error('No program.')));
  assert.deepEqual(await withoutViewer.open('eula'), { ok: false, error: 'No program.' });
});
