/*
 * Runs the chain from inventory through capture to previews inside an export guard, once per
 * policy, with a decoder whose result depends on the file's text. `prepare` reduces a run to one
 * word per original, so a table can set rendered previews, omissions and refusals side by side.
 * The other tests check the wording of a refusal and a change that arrives while a picture is
 * being converted.
 */
import assert from 'node:assert/strict';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { test } from 'node:test';
import { codeOf } from '../../../shared/errors.ts';
import { isInside } from '../../../utils/files/index.ts';
import { guardExport } from '../export-guard.ts';
import { captureExportOriginals } from './export-original-snapshots.ts';
import { buildReportOriginalInventory } from './report-original-inventory.ts';
import {
  prepareReportOriginalPreviews,
  type ReportPolicy,
  reportPreviewCopy,
} from './report-original-previews.ts';
import { hashOf, type OriginalsWorkspace, openOriginalsWorkspace } from './test-originals.ts';

/** The outcome of each original. The decoder fails on a file that holds "broken", and reads one that holds "cut" in part. */
const prepare = (
  { context, call, db }: OriginalsWorkspace,
  policy: ReportPolicy,
  duringConversion = () => {},
) =>
  guardExport(context, call, async (guard) => {
    // Listing unmanaged files lets them reach the policy; with the default, the inventory itself
    // would throw and `warning_report` could not merely omit them.
    const inventory = await buildReportOriginalInventory({
      db,
      caseId: 1,
      dataRoot: guard.dataDir,
      assertOwner: guard.assertCurrent,
      selection: { evidenceIds: 'all', entities: 'all' },
      unmanagedOriginals: 'list',
    });
    const { descriptors } = inventory;
    const privateCopy = reportPreviewCopy(policy);
    const captures = await captureExportOriginals({
      ...guard,
      descriptors,
      privateCopy,
      estimatedOutputBytes: 0,
    });
    async function convert(path: string, { wholeOnly }: { readonly wholeOnly?: boolean } = {}) {
      duringConversion();
      // The decoder must be given a path in the capture's own folder, not the source in storage.
      assert.ok(isInside(captures.operation.directory, path));
      const content = await readFile(path, 'utf8');
      // A cut file fails only when the caller insists on a whole picture. In the table below, that
      // separates a cut photo under `warning_report`, which fails, from the same photo under the
      // other two policies, which is shown.
      return content === 'broken' || (content === 'cut' && wholeOnly) ? '' : 'data:image/jpeg;base64,';
    }
    // The captures are disposed of whether the preparation resolves or is refused, so the next
    // policy can run on the same workspace.
    const { checks, previews } = await prepareReportOriginalPreviews({
      inventory,
      captures,
      policy,
      convert,
    }).finally(captures.dispose);
    return checks
      .map(({ artifactId, derivativeOutcome }) => (previews.has(artifactId) ? 'shown' : derivativeOutcome))
      .join();
  });

test('each policy admits and renders its own originals', async (t) => {
  const [refused, omitted] = ['QEL_REPORT_INTEGRITY_REFUSED', 'not_requested'];
  const photo = (content: string) => (one: OriginalsWorkspace) =>
    one.setPhoto('person', one.insert('case_people', {}), content);
  // Several rows exist to separate neighbouring rules. `strict_coc` omits image files and renders
  // photos. An undecodable photo is refused by both stricter policies, while an undecodable image
  // file never causes a refusal. A missing baseline or a lone thumbnail is refused by `strict_coc`
  // only, whereas a changed, missing or misplaced file is refused by `qualified_package` too.
  const cases: [
    string,
    (one: OriginalsWorkspace) => unknown,
    warning: string,
    strict: string,
    qualified: string,
  ][] = [
    ['an image file', (one) => one.addFile('a.png'), 'shown', omitted, 'shown'],
    ['a document', (one) => one.addFile('a.pdf'), omitted, omitted, omitted],
    ['a photo', photo('fine'), 'shown', 'shown', 'shown'],
    [
      'an undecodable image file',
      (one) => one.addFile('a.png', {}, 'broken'),
      'decoder_failed',
      omitted,
      'decoder_failed',
    ],
    ['an undecodable photo', photo('broken'), 'decoder_failed', refused, refused],
    [
      'an image file without its end',
      (one) => one.addFile('a.png', {}, 'cut'),
      'decoder_failed',
      omitted,
      'decoder_failed',
    ],
    ['a photo without its end', photo('cut'), 'decoder_failed', 'shown', 'shown'],
    [
      'a changed image',
      (one) => one.addFile('a.png', { sha256_hash: hashOf('') }),
      omitted,
      refused,
      refused,
    ],
    ['no baseline', (one) => one.addFile('a.png', { sha256_hash: null }), omitted, refused, omitted],
    ['a missing file', (one) => one.addFile('a.png', { path: null }), omitted, refused, refused],
    [
      'a file elsewhere',
      (one) => one.addFile('a.png', { path: join(one.outputFolder, 'a') }),
      omitted,
      refused,
      refused,
    ],
    ['only a thumbnail', (one) => one.insert('case_people', { photo: 'data:' }), omitted, refused, omitted],
  ];
  for (const [name, add, ...expected] of cases) {
    const workspace = openOriginalsWorkspace(t);
    add(workspace);
    const found: string[] = [];
    for (const policy of ['warning_report', 'strict_coc', 'qualified_package'] as const) {
      // A refusal rejects the promise; turning it into its code lets it stand in the same list as
      // the ordinary outcomes.
      found.push(await prepare(workspace, policy).catch(codeOf));
    }
    assert.deepEqual(found, expected, name);
  }
});

// Of 52 files, all but the first are at fault. The message names 50 of those 51, from EV-0002 to
// EV-0051, and counts EV-0052 as the one more. The file called 1 is EV-0003 because two files
// precede it.
test('a refusal names the originals and what is wrong with each', async (t) => {
  const workspace = openOriginalsWorkspace(t);
  workspace.addFile('fine.png');
  workspace.addFile('gone.txt', { path: null });
  for (let number = 1; number <= 50; number++) workspace.addFile(`${number}`, { sha256_hash: hashOf('') });
  await assert.rejects(
    prepare(workspace, 'strict_coc'),
    /results\. EV-0002 gone\.txt: Its stored file is missing\. EV-0003 1: It does not match its recorded hash\. EV-0004 .* EV-0051 49: .*\. And 1 more\.$/,
  );
  // Both photos have the same file name, so the person's name has to tell them apart, and the
  // refusal must list both, not stop at the first.
  const other = openOriginalsWorkspace(t);
  for (const name of ['Ana', 'Ben'])
    other.setPhoto('person', other.insert('case_people', { first_name: name }), 'broken');
  await assert.rejects(
    prepare(other, 'qualified_package'),
    /results\. Ana, photo\.png \(photo\): .* a picture\. Ben, photo\.png \(photo\): .* a picture\.$/,
  );
});

// The rename runs inside the decoder, just before it fails on the broken file. Under
// `warning_report` that failure alone would give `decoder_failed`, so the expected code shows that
// the changed row takes precedence.
test('a change of the case during a conversion is not mistaken for a failed decoder', async (t) => {
  const workspace = openOriginalsWorkspace(t);
  workspace.addFile('a.png', {}, 'broken');
  const rename = () => void workspace.db.db.exec("UPDATE evidence SET stored_name = 'b.png'");
  await assert.rejects(prepare(workspace, 'warning_report', rename), {
    code: 'REPORT_ORIGINAL_ASSOCIATION_CHANGED',
  });
});
