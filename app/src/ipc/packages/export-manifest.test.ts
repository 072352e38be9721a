/*
 * Follows one small manifest through the whole build order and checks its totals, its text form
 * and the result contract made from it. The shared builder adds the verification page, the text
 * manifest and the manifest PDF in the order that real exports need, and each test overrides only
 * the input it is about. The other tests cover refusals: missing hashes, an oversized manifest,
 * failed ZIP checks and exports that were cancelled or incomplete.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { MAX_MANIFEST_BYTES } from '../../shared/outputs/export-capacity.ts';
import { EXPORT_SECTION_KEYS, type ExportSections } from '../../shared/packages/export-result.ts';
import {
  assertZipPackageContentsVerified,
  buildFullExportManifest,
  buildManifestTextLines,
  type ManifestInput,
  serializeManifest,
  withAuxiliaryFile,
  withManifestPdf,
} from './export-manifest.ts';
import { buildFullExportResultContract } from './export-result-contract.ts';

const HASH = 'a'.repeat(64);
/**
 * Every entry made here has 10 bytes, which keeps the expected totals easy to add up.
 */
const entry = (relativePath: string) => ({ filename: 'name', relativePath, sizeBytes: 10, sha256: HASH });
const ALL_SECTIONS = Object.fromEntries(EXPORT_SECTION_KEYS.map((key) => [key, true])) as ExportSections;
const PHOTO = { evidenceId: 7, type: 'photo', ...entry('Evidence/Physical/Knife/photo.jpg') } as const;

/**
 * `input` is spread last, so a test can replace any default. The slash in "26/1" shows that case
 * numbers are made fit for file names.
 */
function completeManifest(input: Partial<ManifestInput> = {}) {
  const record = { caseNo: '26/1', title: '', investigator: '', status: 'Active', type: '', openedAt: null };
  let manifest = buildFullExportManifest({
    exportedAt: '2026-01-02T03:04:05.006Z',
    exportedBy: '',
    software: 'Test v1',
    requested: ALL_SECTIONS,
    bundle: { case: record, logs: [{}, {}] },
    physicalEntries: [PHOTO],
    timelineSha256: HASH,
    timelineSizeBytes: 100,
    ...input,
  });
  manifest = withAuxiliaryFile(manifest, { type: 'standalone_verifier', ...entry('verify_integrity.html') });
  manifest = withAuxiliaryFile(manifest, { type: 'sha256_manifest', ...entry('Manifest/manifest.txt') });
  return withManifestPdf(manifest, { sha256: HASH, sizeBytes: 1000 });
}

test('manifest.json lists everything but itself; manifest.txt also omits itself and the manifest PDF', () => {
  const manifest = completeManifest();
  const written = JSON.parse(serializeManifest(manifest).toString());
  // The five files are the photo (10), the timeline (100), the verification page (10),
  // manifest.txt (10) and the manifest PDF (1000), which gives 1130 bytes.
  assert.deepEqual(Object.entries(written).slice(-3), [
    ['totalFiles', 5],
    ['totalSizeBytes', 1130],
    [
      'manifestPdf',
      { ...entry('Manifest/26_1_Manifest.pdf'), filename: '26_1_Manifest.pdf', sizeBytes: 1000 },
    ],
  ]);
  // An empty exporter becomes "User". The report was requested but has no hash, so it stays null,
  // and the two logs count because a timeline exists.
  assert.deepEqual(
    [written.exportedBy, written.reportPdf, written.historyScope.logsIncluded],
    ['User', null, 2],
  );
  // Three of the five files remain, with auxiliary files listed before the generated PDFs.
  assert.deepEqual(buildManifestTextLines({ manifest }), [
    `${HASH}  Evidence/Physical/Knife/photo.jpg`,
    `${HASH}  verify_integrity.html`,
    `${HASH}  Audit Timeline/26_1_Timeline_Report.pdf`,
  ]);
});

test('a manifest with a missing hash, or too large to verify, is refused', () => {
  // A hash of one space is truthy, so the builder keeps the entry and only the check at
  // serialization refuses it. "é" takes two bytes, so half the limit in characters fills it, and
  // the rest of the JSON goes over.
  for (const [input, refusal] of [
    [{ physicalEntries: [{ ...PHOTO, sha256: ' ' }] }, /physicalFiles entry Evidence.*photo.jpg is missing/],
    [{ pdfSha256: ' ' }, /because reportPdf is missing a SHA-256 hash/],
    [{ software: 'é'.repeat(MAX_MANIFEST_BYTES / 2) }, /too many items/],
  ] as const) {
    assert.throws(() => serializeManifest(completeManifest(input)), refusal);
  }
});

test('a ZIP passes only when nothing is modified or unverifiable', () => {
  // A count that is absent from the summary is taken as 0.
  assertZipPackageContentsVerified({ ok: true, summary: { modified: 0 } });
  for (const [result, refusal] of [
    [{ ok: false }, /verification: unknown verification failure$/],
    [{ ok: true, summary: { unverifiable: 1 } }, /verification: 0 modified, 1 unverifiable\.$/],
    [{ ok: true, summary: { modified: 2 } }, /2 modified/],
  ] as const) {
    assert.throws(() => assertZipPackageContentsVerified(result), refusal);
  }
});

// A folder has no bytes of its own to hash, so `missingHashCount` is 1 while the result is still
// ok. No ZIP was checked, which gives null and not false.
test('the result lists every file, and a folder package as the one artifact without a hash', () => {
  const result = buildFullExportResultContract({ manifest: completeManifest(), packageName: 'Export' });
  assert.deepEqual(
    result.artifacts.map(({ section, type, evidenceId }) => `${section} ${type} ${evidenceId}`),
    [
      'evidenceCoc photo 7',
      'manifest standalone_verifier null',
      'manifest sha256_manifest null',
      'timeline timeline_pdf null',
      'manifest manifest_pdf null',
      'packageFolder folder_package null',
    ],
  );
  assert.deepEqual([result.ok, result.hashes.missingHashCount, result.zipVerification.ok], [true, 1, null]);
});

test('a cancelled or incomplete export is not ok', () => {
  // Without a manifest there are no files to list, so the artifacts are empty.
  const cancelled = buildFullExportResultContract({ failureReason: 'cancelled' });
  assert.deepEqual([cancelled.ok, cancelled.artifacts], [false, []]);
  // Missing evidence alone makes the result fail, and supplies the reason when none is given.
  const incomplete = buildFullExportResultContract({ missingEvidence: ['a.jpg'] });
  assert.deepEqual([incomplete.ok, incomplete.failureReason], [false, 'missing_evidence']);
});
