/*
 * Takes one encrypted package through the chosen-ZIP handlers, with a captured handler table in
 * place of IPC and `filePaths` as the answer of the dialog. The steps depend on their order: a
 * path is refused until it is picked, stays open to retries after a wrong password or an
 * interrupted check, and is refused again after a success.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import type { ZipCheckProgressEvent } from '../../shared/channels/events.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { hashOf } from '../outputs/originals/test-originals.ts';
import { registerChosenZipHandlers } from './chosen-zip-handlers.ts';
import { createEncryptedExportArchive } from './encrypted-export-archive.ts';

test('a picked package may be retried with passwords until it opens, and no other path may be named', async (t) => {
  const root = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'chosen-')));
  // The outer spaces belong to the password, so trimming it on one side would keep the package
  // from opening.
  const [sourceDir, zipPath, password] = [join(root, 'payload'), join(root, 'a.zip'), ' correct horse '];
  fs.mkdirSync(join(sourceDir, 'Manifest'), { recursive: true });
  const files = ['a', 'b', 'c'].map((name) => ({ relativePath: name, sha256: hashOf(name), sizeBytes: 1 }));
  for (const { relativePath } of files) fs.writeFileSync(join(sourceDir, relativePath), relativePath);
  fs.writeFileSync(join(sourceDir, 'Manifest', 'manifest.json'), JSON.stringify({ files }));
  await createEncryptedExportArchive({ sourceDir, destZipPath: zipPath, password });

  const handlers: Record<string, (payload: object, call: object) => Promise<Record<string, unknown>>> = {};
  let filePaths: string[] = [];
  registerChosenZipHandlers({
    attach: (_table: object, given: object) => Object.assign(handlers, given),
    shell: { dialogs: { showOpenDialog: async () => ({ filePaths }) } },
    caseDb: { ensureDb() {} },
    settings: { getConfiguredEvidenceRoot() {} },
  } as unknown as IpcHandlerContext);
  const events: string[] = [];
  const send = (_name: string, { requestId, phase, completed }: ZipCheckProgressEvent) =>
    events.push(`${requestId} ${phase} ${completed}`);
  let leavePage = () => {};
  function on(notice: string, listener: () => void) {
    // Captures the listener, so that the test can leave the page whenever it wants.
    if (notice === 'navigating') leavePage = listener;
    return () => {};
  }
  const call = { assertCurrent() {}, request: { window: { send, on } } };
  async function ask(verb: string, payload: object) {
    const answer = await handlers[`package:${verb}`]?.(payload, call);
    // The first value present wins, so an error code hides the message text.
    return [answer?.code ?? answer?.error ?? answer?.canceled ?? answer?.ok, answer?.selectedPath];
  }
  const refused = ['Choose the ZIP package through the QEL file picker before verification.', undefined];

  assert.deepEqual(await ask('openAndVerifyZip', {}), [true, undefined]);
  for (const path of [zipPath, '']) assert.deepEqual(await ask('verifyZip', { zipPath: path }), refused);
  filePaths = [zipPath];
  assert.deepEqual(await ask('openAndVerifyZip', {}), ['password_required', zipPath]);
  assert.deepEqual(await ask('verifyZip', { zipPath, password: 'wrong' }), ['invalid_password', zipPath]);
  // Not awaited, so the page is left while the check runs. The handler must be listening before
  // its first pause, or the empty `leavePage` is called.
  const stopped = ask('verifyZip', { zipPath, password });
  leavePage();
  assert.deepEqual(await stopped, [false, zipPath]);
  // With the clock standing still, the counts 1 and 2 aren't reported, just the final 3.
  t.mock.method(performance, 'now', () => 0);
  assert.deepEqual(await ask('verifyZip', { zipPath, password, requestId: 'a/1' }), [true, undefined]);
  // The slash is dropped from the request id, and the earlier calls without an id sent no events.
  assert.deepEqual([...new Set(events)], ['a1 selected 0', 'a1 verifying 3']);
  assert.deepEqual(await ask('verifyZip', { zipPath, password }), refused);
});
