/*
 * Fills one case with a photo, an item with attachments, a statement and a map view, exports it as
 * a folder, a plain ZIP and an encrypted ZIP, and has several checkers judge each. A package is
 * checked whole, damaged by one bit and checked again, so a checker that accepts or rejects
 * everything fails. The archives are also unpacked, and the results go through the same check as
 * the exported folder.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import fs from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { verifyZipPackageContents } from '../../app/src/ipc/packages/verify-package-zip.ts';
import { COMPLETE_DRAFT } from '../../app/src/ipc/statements/test-workspace.ts';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import type { ExportPackageOptions } from '../../app/src/shared/packages/full-export.ts';
import { verificationVerdict } from '../../app/src/shared/packages/verification.ts';
import { bytesOf, RED } from '../cases/photos.ts';
import { addSampleCases } from '../cases/sample-cases.ts';
import { newFolder } from '../open-app.ts';
import { readPdfText } from '../reports/printed-pdf.ts';
import { openSignedIn } from '../signed-in.ts';
import { PASSWORD } from './sample-package.ts';
import { openVerifierPage, verifyInPage } from './verifier-page.ts';

declare const qelApi: QelApi;

const FIVE_SCRIPTS = 'Café Опись 领收书 إيصال रसीद';
const RECEIPT = 'The text of the receipt.';
const INTACT = /^All 17 files verified intact$/;
const MODIFIED = /^NOT VERIFIED: 1 file modified$/;

/**
 * A program that cannot be started has the status null, so a missing `7z` or `sha256sum` counts as
 * a failed check.
 */
const passes = (program: string, given: readonly string[], cwd?: string): boolean =>
  spawnSync(program, given, { cwd, env: { ...process.env, LC_ALL: 'C.UTF-8' } }).status === 0;
/**
 * The manifest's paths are relative to the package, so the package must be the working directory.
 * `--strict` also fails on badly formatted lines, which otherwise bring only a warning.
 */
const passesChecksums = (folder: string) =>
  passes('sha256sum', ['--strict', '-c', 'Manifest/manifest.txt'], folder);

/**
 * No recorded package hash is at hand, so `true` takes the place of a matching one and the verdict
 * rests on the files alone.
 */
async function verifyInHost(zip: string): Promise<string> {
  const result = await verifyZipPackageContents(zip, { password: PASSWORD });
  return result.ok ? verificationVerdict(result.results, true).label : result.reason;
}

/**
 * Both calls of `find` run before the write and so give the same offset. `^ 1` turns the receipt's
 * first letter `T` (0x54) into `U` (0x55): the size stays the same and only the hash can tell.
 */
function flipByte(path: string, find: (bytes: Buffer) => number): void {
  const bytes = fs.readFileSync(path);
  bytes.writeUInt8(bytes.readUInt8(find(bytes)) ^ 1, find(bytes));
  fs.writeFileSync(path, bytes);
}

test("7z, sha256sum, the host and the package's own page agree on all three forms, whole and damaged", async (t) => {
  const [sources, output] = [newFolder('sources'), newFolder('packages')];
  const [photo, receipt] = [join(sources, 'scene.png'), join(sources, `${FIVE_SCRIPTS}.txt`)];
  fs.writeFileSync(photo, bytesOf(RED));
  fs.writeFileSync(receipt, RECEIPT);
  // The answers follow the order of the calls below: the photo as evidence, the photo and the
  // receipt as attachments, then a destination for each of the three exports.
  const app = await openSignedIn(t, { dialogs: [[photo], photo, receipt, output, output, output] });
  const { burglary: caseId } = await addSampleCases(app.page);
  await app.page.evaluate(
    async (id, description, draft) => {
      await qelApi.evidenceAdd(id);
      const { evidenceId } = await qelApi.evidenceAddPhysicalItem(id, { description });
      await qelApi.evidenceAttachImage(id, evidenceId);
      await qelApi.evidenceAttachFile(id, evidenceId);
      const statement = await qelApi.statementCreateDraft(id, draft);
      await qelApi.statementFinalize(statement.id, statement.editVersion);
      await qelApi.caseMapItemAdd(id, { lat: 49.28, lng: -123.12, label: description });
      const view = { lat: 49.28, lng: -123.12, zoom: 15, width: 800, height: 400 };
      for (let lock = 0; lock < 2; lock++) {
        await qelApi.caseMapStateSet(id, { workspaceId: null, locked: true, ...view });
      }
    },
    caseId,
    FIVE_SCRIPTS,
    COMPLETE_DRAFT,
  );
  const attachment = `Evidence/Physical/EV-0002_${FIVE_SCRIPTS}/EV-0002_COC_${FIVE_SCRIPTS}.txt`;

  async function exportAs(options: ExportPackageOptions): Promise<string> {
    const answer = await app.page.evaluate(
      (id, given) => qelApi.caseExportFull(id, '', {}, given),
      caseId,
      options,
    );
    assert.ok(answer.ok);
    return answer.zipPath;
  }
  const folder = await exportAs({ compress: false });
  const [zip, aesZip] = [await exportAs({}), await exportAs({ packagePassword: PASSWORD })];
  // This count must come before the loop below, which unpacks each archive into a folder beside
  // it.
  assert.equal(fs.readdirSync(output).length, 3);
  for (const document of ['Incident_Report', 'Link_Analysis']) {
    const names = fs.readdirSync(folder, { recursive: true, encoding: 'utf8' });
    const path = join(folder, String(names.find((name) => name.endsWith(`_${document}.pdf`))));
    const footer = `· ${document.replace('_', ' ')} CONFIDENTIAL`;
    assert.ok(readPdfText(fs.readFileSync(path)).includes(footer), footer);
  }

  const page = await openVerifierPage(t, join(folder, 'verify_integrity.html'));
  // Leaves the folder damaged, so it can be called once for each folder.
  async function checkFolder(path: string): Promise<void> {
    assert.ok(passesChecksums(path));
    assert.match(await verifyInPage(page, path), INTACT);
    flipByte(join(path, attachment), () => 0);
    assert.ok(!passesChecksums(path));
    assert.match(await verifyInPage(page, path), MODIFIED);
  }
  await checkFolder(folder);
  assert.ok(!passes('7z', ['t', '-pwrong', aesZip]));

  for (const archive of [zip, aesZip]) {
    const run7z = (...given: string[]) => passes('7z', [...given, `-p${PASSWORD}`, archive]);
    assert.ok(run7z('t'));
    assert.match(await verifyInHost(archive), INTACT);
    assert.ok(run7z('x', `-o${archive}.extracted`));
    await checkFolder(`${archive}.extracted`);
    if (archive === zip) assert.match(await verifyInPage(page, zip), INTACT);

    // Past the name come 11 bytes of AES header and 18 of salt and password check.
    const inCiphertext = (bytes: Buffer) => bytes.indexOf(attachment) + Buffer.byteLength(attachment) + 35;
    // The receipt's text can be searched for only while the plain ZIP stores it uncompressed. In
    // the encrypted one, the first match of the name is in the local header; the ciphertext starts
    // 11 + 18 = 29 bytes after it, so 35 hits its seventh byte.
    flipByte(archive, archive === zip ? (bytes) => bytes.indexOf(RECEIPT) : inCiphertext);
    assert.ok(!run7z('t'));
    assert.match(await verifyInHost(archive), archive === zip ? MODIFIED : /authentication failed/);
    if (archive === zip) assert.match(await verifyInPage(page, zip), MODIFIED);
  }
  assert.equal(await app.close(), 0);
});
