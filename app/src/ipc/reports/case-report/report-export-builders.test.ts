import assert from 'node:assert/strict';
import { type TestContext, test } from 'node:test';
import type { ReportOriginalCheck } from '../../../shared/outputs/original-check.ts';
import { localDateOf } from '../../../shared/values/local-date.ts';
import { hashOf, openOriginalsWorkspace } from '../../outputs/originals/test-originals.ts';
import { formatPdfLocalDateTime } from '../print-text.ts';
import { buildReportHtml } from './report-export-builders.ts';
import type { IncidentReportOptions, ReportFileEntry } from './report-types.ts';

const HASH = hashOf('a');
/** In some zones, the day before or after. Its paper must therefore name the zone. */
const ADDED = '2026-01-05T23:30:00.000Z';
const PICTURE = 'data:image/jpeg;base64,AAAA';
const STANDALONE = { originalPolicy: 'warning_report', standalone: true } as const;
const PACKAGE = { originalPolicy: 'qualified_package', packageOutput: true } as const;

const check = (given: Partial<ReportOriginalCheck> = {}): ReportOriginalCheck => ({
  artifactId: 'evidence:1:primary',
  caseId: 1,
  revisionId: null,
  role: 'primary',
  displayName: null,
  baselineHash: HASH,
  baselineOrigin: null,
  baselineStatus: 'valid',
  observedHash: HASH,
  observedSize: 1,
  readOutcome: 'read',
  comparison: 'match',
  reasonCode: 'read_read',
  startedAt: null,
  completedAt: null,
  derivativeOutcome: 'created',
  ...given,
});

const file = (given: Partial<ReportFileEntry> = {}): ReportFileEntry => ({
  evidenceId: 1,
  filename: 'a.png',
  relativePath: 'Files/a.png',
  sizeBytes: 1536,
  sha256: HASH,
  ...given,
});

function openCase(t: TestContext) {
  const workspace = openOriginalsWorkspace(t);
  const build = (files: ReportFileEntry[] = [], options: IncidentReportOptions = {}) =>
    String(
      buildReportHtml(
        workspace.db.getCaseBundle(1, { startIso: '0', limit: 1000 }) ?? assert.fail(),
        files,
        options,
      ),
    );
  const text: typeof build = (...given) =>
    build(...given)
      .replace(/^.*<body/s, '<')
      .replace(/<\/?(span|b)\b[^>]*>/g, '')
      .replace(/(<[^>]*>|\s)+/g, ' ');
  return { ...workspace, build, text };
}

function assertInOrder(text: string, parts: readonly string[]): void {
  let position = 0;
  for (const part of parts) {
    position = text.indexOf(part, position);
    assert.ok(position >= 0, `"${part}" is missing or out of order in: ${text}`);
  }
}

test('an empty case keeps the sections that say so, and leaves out the rest', (t) => {
  const { text, insert } = openCase(t);
  insert('case_notes', { conclusion: '<p><br></p>' });
  assertInOrder(text(), [
    'Location: -',
    'INTERNAL',
    'Findings (0) No findings recorded. Tasks (0) No tasks recorded. Comments (0) No comments recorded.',
    'Digital Evidence (0 files)',
    'No chain of custody items recorded. File Notes (0) No file notes recorded. SHA-256 Integrity Manifest',
    'Sign-off',
    'Case Activity Log (0 events)',
  ]);
  assert.doesNotMatch(text(), /Conclusion|People|Loss|Thumbnails|Original file checks|warning/);
});

test('parties and the workstream are ordered, totalled and marked', (t) => {
  const { db, text, insert } = openCase(t);
  db.updateCase(1, { orgs: [{ name: 'Harbour Bank', website: 'bank.example', notes: 'Sends its lawyer.' }] });
  for (const [device_name, event_at] of [
    ['third', 'soon'],
    ['second', '2026-02-01T10:00'],
    ['first', '2026-01-01T10:00'],
  ]) {
    insert('case_alarms', { device_name, event_at });
  }
  for (const value of [1000, 234.5, 0]) insert('case_assets', { value, is_stolen: Number(!value) });
  for (const severity of ['Info', 'Low', 'high', 'Critical', 'Medium']) insert('findings', { severity });
  insert('tasks', { title: 'late', due_date: '2020-01-02' });
  insert('tasks', { title: 'today', due_date: localDateOf(new Date()) });
  insert('tasks', { title: 'shut', due_date: '2020-01-01', status: ' Closed ', assignee: 'Ana' });
  const printed = text([], { signoff: { jobTitle: ' <b>Head</b>\u00a0 of<br>Security' } });
  assertInOrder(printed, ['Harbour Bank', 'bank.example', 'Sends its lawyer.']);
  assertInOrder(printed, ['first', 'second', 'third', 'Assets (3) Total: $1,234.50', 'Value: $0.00 Stolen']);
  assertInOrder(printed, [
    'CRITICAL',
    'HIGH',
    'MEDIUM',
    'LOW',
    'INFO',
    'Job Title Head of Security Signature Date',
  ]);
  assertInOrder(printed, ['OK shut - assigned to Ana', 'Done ! late', 'Due Jan 02, 2020', 'o today']);
});

test('devices stand in the order of their typed times, also in the hour that clocks skip in spring', (t) => {
  const { TZ } = process.env;
  t.after(() => {
    if (TZ === undefined) delete process.env.TZ;
    else process.env.TZ = TZ;
  });
  process.env.TZ = 'Europe/Berlin';
  const { text, insert } = openCase(t);
  for (const time of ['03:10', '02:31']) insert('case_alarms', { event_at: `2026-03-29T${time}` });
  assertInOrder(text(), ['Mar 29, 2026, 02:31', 'Mar 29, 2026, 03:10']);
});

test("a package's report counts the audit records and points to the timeline", (t) => {
  const { text, db } = openCase(t);
  for (const category of ['Case', 'Case', 'Trace'] as const)
    db.addLog({ level: 'Audit', category, caseId: 1, message: 'x' });
  assertInOrder(
    text([], { activityLogMode: 'reference', includeManifest: false, isManifestDisabled: true }),
    [
      'Manifest generation was disabled',
      'retains 3 immutable audit records. The human-readable timeline displays 2 events and omits 1 technical event (',
      'See Audit Timeline/C-1_Timeline_Report.pdf for',
    ],
  );
  assert.match(text([], { activityLogMode: 'not_included' }), /was not included in this export/);
});

test('files print in the order of their ids, each with all of its warnings', (t) => {
  const { text, addFile } = openCase(t);
  addFile('a.png', {
    last_verify_result: 'Mismatch',
    verified_at: '2026-01-05T12:00:00',
    item_type: 'evidence_file',
    doc_type: 'VID',
  });
  const files = [
    file({ evidenceId: null, filename: 'last.txt', originalName: 'Letter.txt', sha256: '' }),
    file({ evidenceId: 12, filename: 'twelfth.txt', integrityStatus: 'unverified', sha256: '' }),
    file({ integrityStatus: 'mismatch', baselineSha256: hashOf('b'), importedAt: ADDED }),
  ];
  const originalChecks = [
    check({ comparison: 'baseline_absent', baselineStatus: 'absent', baselineHash: null }),
    check({ baselineOrigin: 'first_observed' }),
  ];
  assertInOrder(text(files, { ...STANDALONE, originalChecks }), [
    '1 file has a SHA-256 mismatch flag',
    'Baseline absent; illustration omitted Recorded: Unavailable Observed:',
    'Origin: First observed baseline',
    `a.png MISMATCH - 1.5 KB ${formatPdfLocalDateTime(ADDED)} Baseline SHA-256 (immutable): ${hashOf('b')} Current SHA-256 (report generation): ${HASH}`,
    'WARNING: Fresh SHA-256 mismatch',
    'WARNING: Integrity mismatch flagged on Jan 05, 2026, 12:00 -',
    'twelfth.txt',
    'last.txt Original name: Letter.txt - 1.5 KB Hash pending',
    'EV-0001 a.png Video (VID) Not tracked',
    'MISMATCH - review only',
    'Unavailable/invalid Unverified - review only',
  ]);
});

test('a checked report embeds a picture only if its original matched and was converted', (t) => {
  const { build, addFile, insert } = openCase(t);
  addFile('a.png', { item_type: 'evidence_file' });
  insert('case_people', { photo: PICTURE });
  const ids = ['evidence:1:primary', 'evidence:1:photo', 'entity:person:1:photo'];
  const countPictures = (given: Partial<ReportOriginalCheck> | null, dataUri = PICTURE) =>
    build([file({ thumbnailDataUri: dataUri })], {
      ...(given && {
        ...STANDALONE,
        originalChecks: ids.map((artifactId) => check({ artifactId, ...given })),
      }),
      evidencePhotos: new Map([[1, { dataUri, status: 'match' }]]),
      entityPhotos: new Map([['entity:person:1:photo', dataUri]]),
    }).split(dataUri).length - 1;
  assert.deepEqual([countPictures({}), countPictures(null)], [3, 3]);
  for (const given of [
    { comparison: 'mismatch' },
    { derivativeOutcome: 'decoder_failed' },
    { artifactId: 'other' },
  ] as const) {
    assert.equal(countPictures(given), 0);
  }
  assert.equal(countPictures({}, 'file:///secret.png'), 0);
});

test('options that break their policy are refused', (t) => {
  const { build } = openCase(t);
  const packaged = (...originalChecks: ReportOriginalCheck[]) => ({ ...PACKAGE, originalChecks });
  const cases: [IncidentReportOptions, RegExp][] = [
    [{ originalPolicy: 'warning_report' }, /explicit standalone report/],
    [PACKAGE, /explicit package original inventory/],
    [{ ...packaged(), standalone: true }, /explicit package original inventory/],
    [packaged(check(), check()), /incomplete/],
    [packaged(check({ caseId: 2 })), /incomplete/],
    [packaged(check({ observedSize: 0.5 })), /incomplete/],
    [packaged(check({ observedHash: hashOf('b') })), /incomplete/],
    [packaged(check({ reasonCode: 'legacy_thumbnail_only' })), /incomplete/],
  ];
  for (const [options, refusal] of cases) assert.throws(() => build([], options), refusal);
  build([], packaged(check({ baselineHash: HASH.toUpperCase() })));
});
