/*
 * Runs photo intake and removal against a real database and real files in a temp folder. Each test
 * opens its own case and varies the request by spreading it, with another evidence root or a
 * progress callback that interferes at a named step. Outcomes are judged on both sides, by what
 * the vehicle's record says and by which files remain. Tests that need a thumbnail are skipped
 * without ffmpeg.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, test } from 'node:test';
import { BLUE, bytesOf, RED } from '../../../../tests/cases/photos.ts';
import { noFfmpeg, noFolderLinks } from '../../../../tests/lacking.ts';
import { openQelDb } from '../../db/qel-db.ts';
import type { FileJobProgressEvent } from '../../shared/channels/events.ts';
import { getIntegrityStaging } from '../../utils/files/staging/integrity-staging.ts';
import type { CaseDatabase } from '../workspace/case-database.ts';
import { intakeEntityPhoto, type PhotoRequest, removeEntityPhoto } from './entity-photo-intake.ts';
import { removeManagedEntityPhoto } from './entity-photo-storage.ts';

/** A case with a vehicle that has no identity yet. */
function openCase() {
  // Resolves links in the temp folder's own path, as macOS has, so that the paths compared later
  // are the real ones.
  const dataDir = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'photo-')));
  const db = openQelDb({ dbPath: join(dataDir, 'qel.sqlite') });
  db.createCase({ caseNo: 'CASE-1' });
  // Written as raw JSON, past the database's own methods, so that the stored vehicle has no
  // `_qelEntityId`. The request's key below is the one the bundle gives on reading.
  db.db.exec(`UPDATE cases SET vehicles_json = '[{"plate":"A 1"}]'`);
  const vehicle = () => db.getCaseBundle(1)?.case.vehicles[0];
  const cancel = new AbortController();
  const request: PhotoRequest = {
    db,
    owner: { caseId: 1, entityType: 'vehicle', entityKey: vehicle()?._qelEntityId ?? '' },
    evidenceRoot: join(dataDir, 'evidence'),
    dataDir,
    operation: { signal: cancel.signal, reportProgress() {} },
    assertCurrent: () => 'Ana',
    revalidate: async () => {},
  };
  // Searches the whole data folder, so originals under either evidence root are found. A former
  // file left behind would show up as a second entry.
  const photos = () =>
    fs
      .readdirSync(dataDir, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile() && entry.parentPath.includes('_entity-photos'))
      .map((entry) => join(entry.parentPath, entry.name));
  return { request, db, vehicle, cancel, photos };
}

/**
 * Working copies that an intake has left behind. Both a finished and a refused intake must leave
 * none.
 */
const staged = () => fs.readdirSync(getIntegrityStaging().root);

test('a photo replaces the former one with its file, also after a change of the evidence root', {
  skip: noFfmpeg,
}, async () => {
  const { request, db, vehicle, photos } = openCase();
  await intakeEntityPhoto(request, RED, 'C:\\pictures\\red.png');
  // The first original now lies below a root that is no longer configured. Its removal has to work
  // from the path in the record, not from the current setting.
  const moved = { ...request, evidenceRoot: join(request.dataDir, 'vault') };
  // Without a name the photo is stored as `photo`; the Windows path above would be cut to
  // `red.png`.
  const changed = await intakeEntityPhoto(moved, BLUE, undefined);
  assert.match(changed.thumbnailDataUrl ?? '', /^data:image\/jpeg;base64,/);
  assert.equal(changed.cleanupIncomplete, false);

  const shown = vehicle();
  assert.deepEqual([shown?.photo, shown?.photoOriginalName], [changed.thumbnailDataUrl, 'photo']);
  assert.deepEqual(photos(), [shown?.photoOriginalPath]);
  assert.ok(fs.readFileSync(String(shown?.photoOriginalPath)).equals(bytesOf(BLUE)));

  // `request` still has the first root while the photo lies in `vault`, so this tests the same
  // rule in the other direction.
  const { vehiclesRevision } = await removeEntityPhoto(request);
  assert.deepEqual([photos(), staged()], [[], []]);
  const vehicles = [{ _qelEntityId: shown?._qelEntityId, plate: 'B 2' }];
  // The revision returned by the removal must be the current one, or this edit could not build on
  // it. The vehicle keeps its `_qelEntityId`, so it remains the same entity under a new plate.
  db.updateCase(1, { vehicles, expectedVehiclesRevision: vehiclesRevision });
  assert.equal(vehicle()?.plate, 'B 2');
});

test('a file that another record names outlives its photo', { skip: noFfmpeg }, async () => {
  const { request, db, vehicle, photos } = openCase();
  await intakeEntityPhoto(request, RED, 'red.png');
  const path = vehicle()?.photoOriginalPath;
  // A second record with the same path makes `isOriginalInUse` refuse the deletion. The photo's
  // removal is committed all the same and only reports an incomplete cleanup.
  db.db.prepare('INSERT INTO case_people (case_id, photo_original_path) VALUES (1, ?)').run(path);
  assert.equal((await removeEntityPhoto(request)).cleanupIncomplete, true);
  const context = { caseDb: { ensureDb: () => db } as CaseDatabase, dataDir: request.dataDir };
  // The path used after a record is removed meets the same refusal, but returns a warning instead
  // of throwing.
  const [warning] = removeManagedEntityPhoto(context, request.owner, String(path));
  assert.match(warning?.message ?? '', /is still on disk/);
  assert.deepEqual(photos(), [path]);
});

test('progress runs forward through the steps, with the bytes copied', { skip: noFfmpeg }, async () => {
  const { request } = openCase();
  const reports: Partial<FileJobProgressEvent>[] = [];
  const operation = { ...request.operation, reportProgress: reports.push.bind(reports) };
  await intakeEntityPhoto({ ...request, operation }, RED, 'red.png');
  // The thumbnail step reports `null`, as it has no measurable progress; the empty array drops it
  // from the list.
  const percents = reports.flatMap(({ progress }) => progress ?? []);
  // `toSorted` copies. Sorting in place would compare the list with itself and pass in any order.
  assert.deepEqual(
    percents,
    percents.toSorted((one, other) => one - other),
  );
  // A full copy maps to 40 + (75 - 40) * 100 / 100 = 75, the end of its part of the bar.
  const size = bytesOf(RED).length;
  assert.deepEqual(
    reports.findLast(({ bytesDone }) => bytesDone),
    {
      currentStep: 'Saving verified original',
      progress: 75,
      bytesDone: size,
      totalBytes: size,
    },
  );
});

test('a photo is not stored behind a link', { skip: noFolderLinks }, async () => {
  const { request } = openCase();
  const elsewhere = fs.mkdtempSync(join(tmpdir(), 'elsewhere-'));
  // On Windows a junction needs no special rights; other systems ignore the type. The refusal
  // comes before any thumbnail is made, so this test runs without ffmpeg.
  fs.symlinkSync(elsewhere, request.evidenceRoot, 'junction');
  await assert.rejects(intakeEntityPhoto(request, RED, 'red.png'), { code: 'ENTITY_PHOTO_STORAGE' });
  assert.deepEqual(fs.readdirSync(elsewhere), []);
});

describe('a photo is refused, and nothing changes', { skip: noFfmpeg }, () => {
  type Opened = ReturnType<typeof openCase>;
  // Twelve bytes hold the whole 8-byte PNG signature, so the decoder accepts them and the failure
  // comes only when the thumbnail is made.
  const broken = `data:image/png;base64,${bytesOf(RED).subarray(0, 12).toString('base64')}`;
  // `disturb` runs when the intake reports `step`; an empty step matches no report. The changed
  // photo is written together with the vehicle's id, so that the entity stays the same and only
  // its photo differs.
  const rows: [
    when: string,
    url: string,
    step: string,
    disturb: (opened: Opened) => void,
    refusal: object,
  ][] = [
    ['that can’t be read', broken, '', () => {}, { code: 'ENTITY_PHOTO_DERIVATIVE_FAILED' }],
    [
      'after a cancel',
      RED,
      'Preparing reference photo',
      ({ cancel }) => cancel.abort(),
      { code: 'FILE_JOB_CANCELED' },
    ],
    [
      'when its vehicle has changed its photo meanwhile',
      RED,
      'Saving verified original',
      ({ db }) =>
        db.db.exec(`UPDATE cases SET vehicles_json = json_set(vehicles_json, '$[0].photo', 'other',
          '$[0]._qelEntityId', '${db.getCaseBundle(1)?.case.vehicles[0]?._qelEntityId}')`),
      { code: 'ENTITY_PHOTO_CHANGED' },
    ],
    [
      'when its case has come under review meanwhile',
      RED,
      'Saving verified original',
      ({ db }) => db.updateCase(1, { status: 'In Review' }),
      /view-only/,
    ],
  ];
  for (const [when, url, step, disturb, refusal] of rows) {
    test(when, async () => {
      const opened = openCase();
      const { request, db, vehicle, photos } = opened;
      // The disturbance happens inside the report itself, so it is complete before the intake goes
      // on to its next check.
      const reportProgress = ({ currentStep }: { currentStep?: string }) =>
        void (currentStep === step && disturb(opened));
      const operation = { ...request.operation, reportProgress };
      await assert.rejects(intakeEntityPhoto({ ...request, operation }, url, 'red.png'), refusal);
      assert.equal(vehicle()?.photoOriginalPath, undefined);
      assert.deepEqual([photos(), staged()], [[], []]);
      db.db.close();
    });
  }
});
