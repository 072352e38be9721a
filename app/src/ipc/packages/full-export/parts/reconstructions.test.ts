/*
 * Exports whole packages from a temporary case and reads them back. The tests cover what a
 * session's folder holds, that a locked map is packed once, what happens when reconstructions or
 * their files change around an export, and that a clip without a hash is refused. They share one
 * case with a session, a log and a video; hooks on the progress messages let a test change the
 * data at a chosen moment.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { dirname, join } from 'node:path';
import { type TestContext, test } from 'node:test';
import { logEvent, parsedLogOf } from '../../../../db/recon/test-parsed-log.ts';
import { openMapWorkspace, VIEW } from '../../../maps/test-map-workspace.ts';
import { hashOf } from '../../../outputs/originals/test-originals.ts';
import { openPackageWorkspace, readPackage } from '../test-package.ts';

const LOG = 'Time,Door\n14:30,Lobby\n';
/**
 * The slash in the title 'Night/Day' can't stand in a folder name and appears as an underscore.
 */
const FOLDER = 'Timeline Recon/SESSION-1_Night_Day';

/** A case with one session, which has a log of two events and a video. */
function openCase(t: TestContext) {
  const ws = openPackageWorkspace(t);
  const { db } = ws;
  // Returns the fields that a source row and a clip row have in common. The character count serves
  // as the file size because the contents used here are plain ASCII.
  function write(name: string, content: string) {
    const filePath = join(ws.context.dataDir, 'recon-assets/case-1', name);
    fs.mkdirSync(dirname(filePath), { recursive: true });
    fs.writeFileSync(filePath, content);
    return { filePath, fileSize: content.length, fileHash: hashOf(content) };
  }
  const sessionId = db.createReconSession(1, { title: 'Night/Day' }, 'Ana');
  const log = {
    ...write('1/doors.csv', LOG),
    category: 'access',
    sourceName: 'Door log.csv',
    rowCount: 2,
    originalHeaders: ['Time', 'Door'],
    mappedHeaders: { Time: 'timestamp' },
    dateOrder: 'auto',
    templateName: null,
    mappingConfidence: 1,
    importedFrom: '/usb/Door log.csv',
  } as const;
  const sourceId = db.addReconSource(sessionId, log, 'Ana');
  const parsed_ts = '2024-01-15T14:30:00.000Z';
  const event = logEvent({ original_ts: '14:30', parsed_ts, description: 'Lobby', raw_payload_json: '{}' });
  // The same event twice gives two rows with the same description, which the check of the CSV
  // counts.
  const events = [event, event];
  db.bulkInsertReconEvents(sessionId, sourceId, { ...parsedLogOf(events), timeZone: 'Asia/Tokyo' }, 'Ana');
  const video = write('2/gate.mp4', 'video');
  const clip = {
    ...video,
    label: '',
    durationMs: 1000,
    originalName: 'Gate.mp4',
    importedFrom: '/usb/Gate.mp4',
  };
  db.addReconClips(sessionId, [clip], 'Ana');
  return { ...ws, sessionId, video };
}

test('a package holds each session with its originals, all its events and a summary', async (t) => {
  const ws = openCase(t);
  // A session without events or files must still get its place in the index.
  ws.db.createReconSession(1, { title: 'Empty' }, 'Ana');
  const { zipPath, reconFileCount } = await ws.save({ includeRecon: true });
  const { names, text, manifest } = readPackage(zipPath);
  // The list holds the folders 'Sources' and 'Video Clips' as entries of their own, not just the
  // files in them.
  assert.deepEqual(
    names.filter((name) => name.startsWith(`${FOLDER}/`)),
    [
      'Night_Day_Reconstructed_Events.csv',
      'Night_Day_Reconstruction.pdf',
      'Night_Day_metadata.json',
      'Sources',
      'Sources/SRC-1_Door log.csv',
      'Video Clips',
      'Video Clips/CLIP-1_Gate.mp4',
    ].map((name) => `${FOLDER}/${name}`),
  );
  const entries = manifest().reconFiles;
  assert.equal(entries.length, reconFileCount);
  assert.equal(entries.find(({ type }) => type === 'recon_source')?.integrity?.comparison, 'match');

  const events = `${FOLDER}/Night_Day_Reconstructed_Events.csv`;
  // The dot doesn't match a line break and there is no multiline flag, so the header has to be the
  // first line and two rows with 'Lobby' have to follow it directly.
  assert.match(text(events), /^.*Event ID.*(\r\n.*Lobby.*){2}/);
  const summary = text(`${FOLDER}/Night_Day_Reconstruction.pdf`);
  // The summary must carry the hash of the CSV as it was packed, which ties the two documents
  // together.
  assert.ok(summary.includes(hashOf(text(events))));

  const { sessions } = JSON.parse(text('Timeline Recon/recon_index.json'));
  assert.deepEqual(
    sessions.map((session: Record<string, unknown>) => [session.title, session.eventCount]),
    [
      ['Empty', 0],
      ['Night/Day', 2],
    ],
  );
  // The path comes from the index, so this also proves that the index leads to the metadata.
  // 'Night/Day' is the second session there, although it was created first.
  const { sources, clips, ...metadata } = JSON.parse(text(sessions[1].metadataPath));
  assert.deepEqual(
    [
      sources[0].exportedPath,
      sources[0].timeZone,
      clips[0].originalName,
      metadata.session.title,
      metadata.includedEventCount,
    ],
    [`${FOLDER}/Sources/SRC-1_Door log.csv`, 'Asia/Tokyo', 'Gate.mp4', 'Night/Day', 2],
  );
});

test('a locked map is packed once, with the maps if they are in the package', async (t) => {
  const ws = openCase(t);
  const maps = openMapWorkspace(dirname(ws.outputFolder));
  const drawn = { type: 'path', pathPoints: [VIEW, { ...VIEW, lat: 49.29 }] };
  // The inner call runs first: it adds the path, and its ID becomes the motionPathId of the second
  // item.
  maps.db.addMapItem(1, { ...VIEW, motionPathId: maps.db.addMapItem(1, drawn, 'Ana') }, 'Ana');
  const artifact = (await maps.lockMap()).mapState.currentArtifact;
  const clip = { mapArtifactId: artifact?.id ?? '', durationMs: 12_000, label: 'Yard' };
  const other = ws.db.createReconSession(1, { title: 'Other' }, 'Ana');
  // The clip is put twice into one session and once into another, so a map must be reused both
  // within a session and across sessions.
  for (const sessionId of [other, other, ws.sessionId]) ws.db.addReconMapClip(sessionId, clip, 'Ana');

  async function pack(includeIncidentMap: boolean) {
    const { names, text } = readPackage((await ws.save({ includeRecon: true, includeIncidentMap })).zipPath);
    const { sessions } = JSON.parse(text('Timeline Recon/recon_index.json'));
    const references = sessions.flatMap(({ metadataPath }: { metadataPath: string }) =>
      JSON.parse(text(metadataPath)).mapClips.map((one: Record<string, unknown>) => one.artifactReference),
    );
    assert.equal(references.length, 3);
    // All three references are the same object in content, so every clip points to the one packed
    // copy.
    assert.deepEqual([references[1], references[2]], [references[0], references[0]]);
    const { exportedImagePath, exportedScenePath, sha256 } = references[0];
    assert.ok(names.includes(exportedImagePath) && names.includes(exportedScenePath));
    assert.equal(sha256, artifact?.pngSha256);
    // Counting every picture in the package shows a second copy wherever it might lie.
    return [exportedImagePath, exportedScenePath, names.filter((name) => name.endsWith('.png')).length];
  }
  // Without the maps' own part, the files lie in the first session to be packed, which is 'Other';
  // the second session refers to that folder.
  const folder = `Timeline Recon/SESSION-${other}_Other/Map Clips/${artifact?.id}_Map`;
  assert.deepEqual(await pack(false), [`${folder}.png`, `${folder}_Scene.json`, 1]);
  // With the maps included, the same clips refer to the maps' folder and the number of pictures is
  // still one.
  const map = 'Incident Maps/01_Map/C-1_Map_Incident_Map';
  assert.deepEqual(await pack(true), [`${map}.png`, `${map}_Scene.json`, 1]);
});

test('a correction before the events are read begins the export again, and a changed video ends it', async (t) => {
  const ws = openCase(t);
  const eventId = ws.db.listReconEvents(ws.sessionId, true)[0]?.id ?? 0;
  // Corrects an event whenever the export reports the given step, at most as often as asked. Each
  // correction writes a new note, so a later check can tell which one reached the package.
  function correctAt(moment: string, most = 1): void {
    let times = 0;
    ws.hooks.onStep = (step) => {
      if (step !== moment || times === most) return;
      times += 1;
      ws.db.updateReconEvent(eventId, { reviewNote: `Look ${times}` }, 'Bo');
    };
  }
  // This step is reported before the events are read, so each attempt meets a fresh change. The
  // export has to give up in the end and publish nothing.
  correctAt('Exporting Timeline Reconstruction', Number.POSITIVE_INFINITY);
  await assert.rejects(ws.ask({ includeRecon: true }), /Somebody is changing/);
  assert.deepEqual(ws.published(), []);
  // The first two attempts each meet a correction and start over, and the third runs undisturbed,
  // so the CSV holds 'Look 2'.
  correctAt('Exporting Timeline Reconstruction', 2);
  const { zipPath } = await ws.save({ includeRecon: true });
  // One dialog for the refused export and one for this one: starting over doesn't ask the user
  // again.
  assert.equal(ws.dialogs.length, 2);
  assert.match(readPackage(zipPath).text(`${FOLDER}/Night_Day_Reconstructed_Events.csv`), /Look 2/);
  fs.rmSync(`${zipPath}.extracted`, { recursive: true });
  // By the time of the manifest the events have been read and compared, so a correction then no
  // longer disturbs the export.
  correctAt('Creating manifest');
  assert.equal((await ws.save({ includeRecon: true })).ok, true);

  ws.hooks.onStep = () => {};
  // 'other' is as long as 'video', so the size still agrees and only the hash can give the change
  // away.
  fs.writeFileSync(ws.video.filePath, 'other');
  // Without reconstructions the changed video isn't needed, and the export goes through.
  assert.equal((await ws.save()).ok, true);
  await assert.rejects(ws.ask({ includeRecon: true }), /Gate\.mp4 \(/);
  // Three exports have succeeded in this test; the refused ones add nothing.
  assert.equal(ws.published().length, 3);
});

test('a package takes no file from elsewhere whose row has no hash: it may be a private one', async (t) => {
  const ws = openCase(t);
  const path = join(ws.outputFolder, '..', 'private.mp4');
  fs.writeFileSync(path, 'video');
  // The row is inserted directly, without a hash. Its size of 5 is that of the file, so a wrong
  // size can't be the cause of the refusal.
  ws.db.db
    .prepare('INSERT INTO recon_clips (session_id, file_path, file_size) VALUES (?, ?, 5)')
    .run(ws.sessionId, path);
  await assert.rejects(
    ws.ask({ includeRecon: true }),
    /private\.mp4 has no recorded SHA-256 and lies outside/,
  );
  assert.deepEqual(ws.published(), []);
});
