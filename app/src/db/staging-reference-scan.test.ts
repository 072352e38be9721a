/*
 * Checks the answers of the staging scan about one operation. A test opens its own database with a
 * known case, usually lets a helper write a row, and asks whether the database refers to the
 * operation's folder or copy, or shows that its intake was registered. The last tests cover
 * refusals: metadata that can't be parsed, and a database or workspace that is no longer the one
 * the scan began with.
 */
import assert from 'node:assert/strict';
import { describe, test } from 'node:test';
import type { PublicationJournalRecord, StagingQuestion } from '../utils/files/staging/staging-types.ts';
import { scanIntegrityStagingReferences } from './staging-reference-scan.ts';
import { openTestDatabase } from './test-database.ts';

const OPERATION = '3f1c2a4e-0000-4000-8000-00000000abcd';
/**
 * Differs from the operation's id, so a row holding this one can match only through the
 * candidate's name, out of which the scan cuts it.
 */
const CAPTURE = '9b1c2a4e-0000-4000-8000-00000000abcd';
const FINAL = '/data/evidence/photo.jpg';
/**
 * Dated a minute ahead, so that the log row written by `open` is older than the question. An
 * earlier date, like the one from 2020 below, turns `missing` into `unknown`. The scan reads only
 * the context, the final paths and `createdAt` of a journal, hence the cast.
 */
const question = (createdAt = new Date(Date.now() + 60_000).toISOString()): StagingQuestion => ({
  directory: `/staging/integrity/${OPERATION}`,
  candidates: [`/data/evidence/.qel-copy-${CAPTURE}-0.partial`],
  journal: {
    context: { caseId: 1, workspaceId: '/data' },
    entries: [{ finalPath: FINAL }],
    createdAt,
  } as unknown as PublicationJournalRecord,
});

/** A database whose case existed before the question. */
function open() {
  const opened = openTestDatabase({});
  opened.unit.addLog({ category: 'Case', caseId: 1, message: 'Case created' });
  const ask = (given = question()) => scanIntegrityStagingReferences(opened.db, given, () => true);
  return { ...opened, ask };
}

type Opened = ReturnType<typeof open>;

/**
 * Returns a function that writes once a test hands it a database, so the tables of cases can be
 * built before one exists.
 */
const inColumn = (table: string, column: string, value: string) => (opened: Opened) =>
  opened.db.prepare(`INSERT INTO ${table} (case_id, ${column}) VALUES (1, ?)`).run(value);
const inStatement =
  (path: string) =>
  ({ db }: Opened) =>
    db
      .prepare(`INSERT INTO case_statements (case_id, statement_number, provider_name, title, recorded_at, created_by, created_at, updated_at, original_relative_path)
        VALUES (1, 1, '', '', '', '', '', '', ?)`)
      .run(path);
const inVehicles =
  (value: string) =>
  ({ db }: Opened) =>
    db.prepare('UPDATE cases SET vehicles_json = ?').run(value);
const inLog =
  (category: string, meta: string) =>
  ({ db }: Opened) =>
    db
      .prepare("INSERT INTO logs (ts, level, category, case_id, meta_json) VALUES ('', 'Audit', ?, 1, ?)")
      .run(category, meta);

const escaped = OPERATION.replace('3', '\\u0033');
const intake = JSON.stringify({ verifiedIntake: { operationId: OPERATION } });

describe('the database names the operation or its copy', () => {
  const rows: [where: string, record: (opened: Opened) => unknown][] = [
    [
      'in a path, in other letters and with other separators',
      inColumn('evidence', 'attachment_path', `C:\\Staging\\${OPERATION.toUpperCase()}.\\x`),
    ],
    ['in a package folder around it', inColumn('packages', 'file_path', '/staging')],
    ['in the photo of a vehicle', inVehicles(JSON.stringify([{ photoOriginalPath: `/x/${CAPTURE}` }]))],
    ['in the audit log, with escapes', inLog('Custody', `{"previousFilePath":"/x/${escaped}/y"}`)],
    [
      'in an earlier photo',
      inLog('Case', JSON.stringify({ entityPhotoRevision: { previous: { originalPath: `/${CAPTURE}/` } } })),
    ],
  ];
  for (const [where, record] of rows) {
    test(where, async () => {
      const opened = open();
      record(opened);
      assert.equal((await opened.ask()).isReferenced, true);
    });
  }
});

describe('of an intake the database can say that it was', () => {
  const rows: [
    registration: string,
    when: string,
    record: (opened: Opened) => unknown,
    given?: StagingQuestion,
  ][] = [
    ['found', 'by its audit row', inLog('Intake', intake)],
    [
      'found',
      'by the audit row of a photo',
      inLog('Case', `{"entityPhotoRevision":{"version":1,"current":${intake}}}`),
    ],
    ['found', 'by the file’s own path', inColumn('evidence', 'path', FINAL)],
    ['found', 'by a statement’s relative path', inStatement('evidence/photo.jpg')],
    ['found', 'by a relative path with backslashes', inStatement('evidence\\photo.jpg')],
    ['missing', 'when there is neither', inColumn('evidence', 'path', '/data/other/photo.jpg')],
    ['missing', 'when another kind of row names it', inLog('Export', intake)],
    ['unknown', 'when the case is younger than it', () => {}, question('2020-01-01T00:00:00.000Z')],
  ];
  for (const [registration, when, record, given] of rows) {
    test(`${registration} ${when}`, async () => {
      const opened = open();
      record(opened);
      const answer = await opened.ask(given);
      // An intake row contains the operation's id too, but under `operationId`, which is no path
      // member: it registers the intake without counting as a reference.
      assert.deepEqual([answer.isReferenced, answer.registration], [false, registration]);
    });
  }
});

test('metadata that can’t be read may name it', async () => {
  const opened = open();
  // The string and the object are never closed. The text search still selects the row by its id,
  // then parsing fails and the scan rejects instead of answering "not referenced".
  inLog('Case', `{"filePath":"${OPERATION}`)(opened);
  await assert.rejects(opened.ask(), { code: 'invalid_reference_metadata' });
});

test('an answer holds only for the database as it was', async () => {
  const opened = open();
  const write = () => inLog('System', '{}')(opened);
  const answer = await opened.ask();
  assert.equal(answer.isCurrent(), true);
  write();
  assert.equal(answer.isCurrent(), false);

  // The scan runs synchronously up to its first pause, so this write lands between two of its
  // stamps. It comes from the same connection and therefore shows in `total_changes()`, not in
  // `data_version`.
  const disturbed = opened.ask();
  write();
  await assert.rejects(disturbed, { code: 'reference_database_changed' });
  const replaced = scanIntegrityStagingReferences(opened.db, question(), () => false);
  await assert.rejects(replaced, { code: 'reference_workspace_changed' });
});
