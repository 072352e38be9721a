/*
 * Checks saved and picked packages through the app, by direct calls to its API and by its windows.
 * Packages are written to disk by the sample helpers, and where a saved one is needed, a row with
 * its path and hash is put straight into the database, so no export has to run. The tests then
 * compare the verdicts, the text of the printed reports and what the windows show. File dialogs
 * are answered in advance, so an answer must be set before the action that opens the dialog.
 */
import assert from 'node:assert/strict';
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import type { Page } from 'puppeteer-core';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { verificationVerdict } from '../../app/src/shared/packages/verification.ts';
import { archiveOf } from '../../app/src/utils/files/archives/test-archive.ts';
import { addSampleCases } from '../cases/sample-cases.ts';
import { inDatabase } from '../evidence/stored-items.ts';
import { newFolder, settled } from '../open-app.ts';
import { findFlaws } from '../page/find-flaws.ts';
import { inBothThemes } from '../pictures.ts';
import { readPdfText } from '../reports/printed-pdf.ts';
import { newestToast, press } from '../settings/open-settings.ts';
import { shareApp } from '../signed-in.ts';
import {
  CLIP,
  declare,
  fileOf,
  PASSWORD,
  replacing,
  samplePackage,
  sha256,
  writeEncryptedZip,
  writeFolder,
  writeZip,
} from './sample-package.ts';

declare const qelApi: QelApi;

const open = shareApp();

const changedClip = fileOf(CLIP, 'changed');
/**
 * The manifest still declares all six files, so of these four are intact, the clip is modified and
 * the report PDF is missing.
 */
const DAMAGED = replacing(CLIP, changedClip).filter(({ name }) => !name.endsWith('.pdf'));

/**
 * A null `hash` records a package whose ZIP has nothing to be compared with. The version is the
 * number of rows so far plus one.
 */
function recordPackage(workspace: string, caseId: number, path: string, hash: string | null): number {
  const insert = `INSERT INTO packages (case_id, name, created_at, file_path, package_hash, version, actor)
    VALUES (?, 'Export', '2026-09-05T12:05:09.000Z', ?, ?, (SELECT count(*) + 1 FROM packages), 'Ada Lovelace')`;
  return inDatabase(workspace, (db) => Number(db.prepare(insert).run(caseId, path, hash).lastInsertRowid));
}

/**
 * The selector should name something that appears only with the awaited result, such as the
 * verdict; otherwise the text of an earlier state could be read.
 */
async function textOf(page: Page, selector: string): Promise<string> {
  await page.waitForSelector(selector, { visible: true });
  await settled(page);
  return page.$eval(selector, ({ textContent }) => textContent ?? '');
}

/**
 * The line break at the end is typed as Enter and submits the password.
 */
async function enterPassword(page: Page, password: string): Promise<void> {
  await page.waitForSelector('#package-password', { visible: true });
  await page.type('#package-password', `${password}\n`);
  await settled(page);
}

test('a recorded package is verified only if its ZIP has the recorded hash, and the report says so', async () => {
  const app = await open();
  const { workspace } = app;
  const { burglary } = await addSampleCases(app.page);
  // Returns the reason if the check could not be made, otherwise tone and label. On the way it
  // makes sure that `integrityVerified` is true exactly when the verdict's tone is `success`.
  async function verify(id: number): Promise<string> {
    const answer = await app.page.evaluate((packageId) => qelApi.caseVerifyExport(0, packageId), id);
    if (!answer.ok) return answer.reason;
    const { tone, label } = verificationVerdict(answer.perFile, answer.zipMatch);
    assert.equal(answer.integrityVerified, tone === 'success');
    return `${tone}: ${label}`;
  }
  const zip = writeZip(samplePackage());
  const id = recordPackage(workspace, burglary, zip, sha256(readFileSync(zip)));
  assert.equal(await verify(id), 'success: All 6 files verified intact');
  // The same intact ZIP as above, but without a recorded hash: intact files alone are not enough
  // for success.
  assert.match(
    await verify(recordPackage(workspace, burglary, zip, null)),
    /^warning: NOT VERIFIED - Integrity/,
  );
  assert.match(
    await verify(recordPackage(workspace, burglary, writeFolder(samplePackage()), null)),
    /exported as a folder/,
  );
  // -1 is refused as an id, while 99 is a valid id that has no row.
  assert.deepEqual([await verify(-1), await verify(99)], ['Invalid packageId', 'Package not found']);

  // The clip and its record in the manifest are changed together, so the files agree with their
  // manifest. Only the hash recorded for the whole ZIP still shows the change.
  const rewritten = samplePackage(declare(changedClip)).map((file) =>
    file.name === CLIP ? changedClip : file,
  );
  writeFileSync(zip, archiveOf(rewritten));
  assert.equal(await verify(id), 'danger: NOT VERIFIED: ZIP has been modified');

  writeFileSync(zip, archiveOf(DAMAGED));
  const pdf = join(newFolder('out'), 'report.pdf');
  app.answerDialogs(pdf);
  const saved = await app.page.evaluate((packageId) => qelApi.caseVerifyExportPdf(0, packageId), id);
  assert.ok(saved.ok, JSON.stringify(saved));
  const text = readPdfText(readFileSync(pdf));
  assert.match(text, /NOT VERIFIED: 1 file modified, 1 file missing from package, ZIP has been modified/);
  // The manifest lists `Files/manifest.json` before the clip, yet the report has it after the
  // modified and the missing file: problems come first.
  assert.match(text, /Gate camera\.mp4 Original name: DSC_0042\.MP4.* MISSING .*Files\/manifest\.json/);
  assert.match(text, /4 of 6 required files intact \| 1 modified \| 1 missing \| 0 unverifiable/);
  assert.match(text, /- Export Verification CONFIDENTIAL/);
  // Exactly one entry is expected, and it belongs to no case, although the package itself is
  // recorded under one.
  const audited = "SELECT case_id FROM logs WHERE message = 'Export verification PDF exported'";
  assert.deepEqual(
    inDatabase(workspace, (db) => db.prepare(audited).all()),
    [{ case_id: null }],
  );

  rmSync(zip);
  assert.equal(await verify(id), 'Export package file is missing or unavailable.');
});

test("a saved package's window asks for the password once, and uses it for the report too", async () => {
  const { page, workspace, answerDialogs } = await open();
  const { burglary } = await addSampleCases(page);
  const zip = writeEncryptedZip(samplePackage());
  recordPackage(workspace, burglary, zip, sha256(readFileSync(zip)));
  await press(page, `#allcases-tbody [data-case-id="${burglary}"]`);
  await press(page, '#nav-export-preview');
  await press(page, '[data-qel-action="verify-saved-package"]');
  await enterPassword(page, PASSWORD);
  assert.match(
    await textOf(page, '#verification-body:has(.verification-verdict)'),
    /ZIP Package Hash\w{24}\.\.\.VERIFIEDAll 6 files verified intact/,
  );

  const pdf = join(newFolder('out'), 'report.pdf');
  answerDialogs(pdf);
  // No password is typed between here and the saved report, so a second request for it would keep
  // the report from being finished.
  await press(page, '#verification-report');
  await page.waitForSelector('#verification-reveal', { visible: true });
  assert.equal(await newestToast(page), 'Verification report PDF saved');
  assert.match(readPdfText(readFileSync(pdf)), /VERIFIED - All required files and ZIP hash verified/);

  // Closing the window ends the use of the password: the same package, opened again, asks for it
  // anew.
  await press(page, '#verification-dismiss');
  await press(page, '[data-qel-action="verify-saved-package"]');
  await page.waitForSelector('#package-password', { visible: true });
});

test('Verify ZIP asks for the password until it is right, and shows what is wrong with a package', async () => {
  const app = await open();
  const { page } = app;
  const { burglary } = await addSampleCases(page);
  await page.click(`#allcases-tbody [data-case-id="${burglary}"]`);
  // Closes a result that is still open, then answers the coming file dialog with `path`; null
  // stands for a cancelled dialog.
  async function pick(path: string | null): Promise<void> {
    if (await page.$('#verification-modal:not([hidden])')) await page.click('#verification-dismiss');
    app.answerDialogs(path);
    await page.waitForSelector('[data-qel-action="open-verify-zip-modal"]', { visible: true });
    await settled(page);
    await page.click('[data-qel-action="open-verify-zip-modal"]');
    await settled(page);
  }

  await pick(null);
  await page.waitForSelector('#verification-modal[hidden]');
  const encrypted = writeEncryptedZip(DAMAGED);
  await pick(encrypted);
  await page.waitForSelector('#package-password', { visible: true });
  await page.keyboard.press('Escape');
  await page.waitForSelector('#verification-modal[hidden]');

  await pick(encrypted);
  await enterPassword(page, 'wrong');
  assert.equal(await textOf(page, '#package-password-error'), 'The export package password is incorrect.');
  // Typing adds to what the field holds, so this succeeds only if the rejected password no longer
  // stands in it.
  await enterPassword(page, PASSWORD);
  const result = await textOf(page, '#verification-body:has(.verification-verdict)');
  assert.match(
    result,
    /AES-256 encrypted ZIPNOT VERIFIED: 1 file modified, 1 file missing from package4 intact/,
  );
  // The four are the manifest's `files`; the report and the notice are not among them. 7 B is the
  // length of `changed`, the content found in the package.
  assert.match(
    result,
    /Digital Evidence \(4\)Files\/Gate camera.mp47 BMODIFIEDOriginal name: DSC_0042\.MP4Expected: \w{24}\.\.\.Actual:/,
  );
  await inBothThemes(page, async () => assert.deepEqual(await findFlaws(page), []));

  // 100 maps and the six sample files make 106. `Maps/Thumbs.db` is in no list of the manifest,
  // but is reported as a leftover and neither counted nor held against the package.
  const many = Array.from({ length: 100 }, (_none, number) => fileOf(`Maps/${number}.png`));
  const leftBehind = fileOf('Maps/Thumbs.db');
  await pick(writeZip([...many, leftBehind, ...samplePackage({}, { mapFiles: many.map(declare) })]));
  assert.match(
    await textOf(page, '#verification-body:has(.verification-verdict)'),
    /All 106 files verified intact.*1 file left in the ZIP by a file manager, .*: Maps\/Thumbs\.db/,
  );
  // The list gains rows as it is scrolled, so each poll moves its present last child into view
  // until all 106 are there.
  await page.waitForFunction(() => {
    document.querySelector('.verification-list')?.lastElementChild?.scrollIntoView();
    return document.querySelectorAll('.verification-file').length === 106;
  });

  // The name must come back with its `<b>`: had it been parsed as markup, the tag would be gone
  // from the text.
  await pick(writeZip([...samplePackage(), fileOf('<b>extra')]));
  assert.match(await textOf(page, '#verification-body:has(.banner)'), /Not listed in the manifest:<b>extra$/);
  await pick(writeZip([fileOf(CLIP)]));
  assert.match(await textOf(page, '#verification-body:has(.banner)'), /to use Verify ZIP\.$/);
});
