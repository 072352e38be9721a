/*
 * Follows one imported file through its downloads, first intact and then altered in the store. An
 * intact file is saved straight to the chosen path; an altered one goes through a dialog that
 * wants a reason before it writes a review copy. The answers to the system's file dialogs are
 * queued before each click, and the messages and the target folder show what came of it.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { alterOriginal } from '../alter-original.ts';
import { addSampleCases, openCase } from '../cases/sample-cases.ts';
import { newFolder, passTime, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { openSignedIn } from '../signed-in.ts';

declare const qelApi: QelApi;

test('a file is downloaded from File Intake; once it has changed, only for review and with a reason', async (t) => {
  const app = await openSignedIn(t, { role: 'investigator' });
  const { page } = app;
  // The name contains U+202E, which reverses the direction of the text after it and can disguise a
  // file's ending. The review dialog has to spell it out.
  const [source, folder] = [join(newFolder('sources'), 'gate \u202elog.txt'), newFolder('copies')];
  async function press(selector: string, ...dialogAnswers: unknown[]): Promise<string> {
    // Lets earlier messages run out, so that the text returned belongs to this click.
    await passTime(page, 30_000);
    app.answerDialogs(...dialogAnswers);
    await page.click(selector);
    await settled(page);
    return page.$eval('#toast-container', ({ textContent }) => textContent ?? '');
  }
  const download = (path: string | null) => press('[data-bridge-action="intake-download-file"]', path);

  writeFileSync(source, 'original');
  const { accident } = await addSampleCases(page);
  await openCase(page, 'Forklift');
  await press('#nav-intake');
  await press('#intake-drop-zone', [source]);

  // A null path stands for a cancelled dialog, which is no error and gives no message.
  assert.equal(await download(null), '');
  // A target within the workspace is refused, here the path of the database itself, which a copy
  // would overwrite.
  assert.match(
    await download(join(app.workspace, 'qel-data', 'qel.sqlite')),
    /outside the QEL-managed workspace/,
  );
  assert.equal(await download(join(folder, 'copy.txt')), 'Saved: copy.txt');

  const [item] = await page.evaluate((id) => qelApi.evidenceList(id), accident);
  // From here on the stored file no longer fits its recorded hash, so the same button leads to the
  // review dialog.
  alterOriginal(item?.path ?? '', 'changed');
  await download(join(folder, 'review.txt'));
  assert.deepEqual(
    await page.$$eval('#review-copy-file, #review-copy-status', (all) => all.map((one) => one.textContent)),
    ['gate [U+202E]log.txt', 'Does not match recorded hash'],
  );
  await page.keyboard.press('Escape');
  await settled(page);
  // Closing the dialog with Escape writes nothing, although a target had already been chosen.
  assert.deepEqual(readdirSync(folder), ['copy.txt']);

  await download(join(folder, 'review.txt'));
  // Blanks alone do not count as a reason, so the button stays disabled.
  await page.type('#review-copy-reason', '  ');
  assert.ok(await page.$('#review-copy-confirm:disabled'));
  await page.type('#review-copy-reason', 'For the lab');
  await page.click('#review-copy-details summary');
  assert.deepEqual(await findFlaws(page), []);
  assert.equal(await press('#review-copy-confirm'), 'Saved review copy: review.txt');
  assert.ok(await page.$('#evidence-review-copy-modal[hidden]'));
  // The review copy holds the altered content as it is, and the earlier copy is left alone.
  assert.deepEqual(
    readdirSync(folder).map((name) => readFileSync(join(folder, name), 'utf8')),
    ['original', 'changed'],
  );
});
