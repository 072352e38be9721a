/*
 * Runs the clip handlers against a real workspace, database and FFmpeg: import, playable copies,
 * logging, placement and notes. A test chooses files, sends requests through workspace.ask, and
 * then looks at the answers, the messages sent to the page, the files granted to it and the files
 * on disk. To interrupt work in progress, a test keeps the promise of a request, waits for a
 * message that proves the work has begun, and only then interferes. Tests that need recordings are
 * skipped where FFmpeg is lacking.
 */
import assert from 'node:assert/strict';
import { spawnSync } from 'node:child_process';
import fs from 'node:fs';
import { dirname } from 'node:path';
import { beforeEach, describe, test } from 'node:test';
import { alterOriginal } from '../../../../tests/alter-original.ts';
import { hideFfmpeg, noFfmpeg } from '../../../../tests/lacking.ts';
import { makeRecording, type Recording } from '../../../../tests/recon/recordings.ts';
import { waitFor } from '../../../../tests/wait-for.ts';
import { probeFile } from '../../media/probe-service.ts';
import type { ReconClip } from '../../shared/recon/recon-records.ts';
import { withWorkspaceMaintenance } from '../workspace/workspace-maintenance-coordinator.ts';
import { reconLogger } from './recon-log.ts';
import { openReconWorkspace, type ReconWorkspace } from './test-recon.ts';

/**
 * A row for the database alone. Tests that insert it unchanged never open its file, so none has to
 * exist at this path.
 */
const CLIP = {
  filePath: '/cam.mp4',
  fileSize: 1,
  label: 'cam',
  originalName: 'cam.mp4',
  durationMs: 1000,
  fileHash: '',
  importedFrom: '',
};

let workspace: ReconWorkspace;
// Each test starts from a new workspace, which is why tests can rely on session 1 and on clip ids
// that begin at 1.
beforeEach(async () => {
  workspace = await openReconWorkspace();
});

const read = (name: Recording) => fs.readFileSync(makeRecording(dirname(workspace.outputFolder), name));

/**
 * Takes the same way in as a user: the file is chosen first, then clipAdd imports what was chosen.
 */
async function addClip(name: Recording): Promise<number> {
  workspace.choose(name, read(name));
  const { ids } = await workspace.ask('clipAdd');
  return ids[0];
}

describe('videos come in', { skip: noFfmpeg }, () => {
  const UNREADABLE = 'The file is not a supported or readable video.';

  test('as one change, without what is no video', async () => {
    const film = read('plain.mp4');
    // Each refused input fails in its own way: cut short, a playlist, plain text, and sound
    // without a picture. The playlist points at a good video, so its refusal shows that the
    // reference isn't followed. The last file has the same bytes as the first and still becomes a
    // clip of its own.
    const inputs: [name: string, content: Buffer | string][] = [
      ['Lobby cam.MP4', film],
      ['half.mp4', film.subarray(0, film.length / 2)],
      ['playlist.mp4', `#EXTM3U\n#EXTINF:2,\n${workspace.outputFolder}/../Lobby cam.MP4\n#EXT-X-ENDLIST\n`],
      ['text.mov', 'Camera 1'],
      ['voice.mp4', read('sound-only.mp4')],
      ['yard.mp4', film],
    ];
    for (const [name, content] of inputs) workspace.choose(name, content);
    const { ok, ids, rejected, clips } = await workspace.ask('clipAdd');
    // The refused files lie between the two good ones but use up no ids.
    assert.deepEqual([ok, ids], [true, [1, 2]]);
    assert.deepEqual(
      rejected,
      ['half.mp4', 'playlist.mp4', 'text.mov', 'voice.mp4'].map((fileName) => ({
        fileName,
        reason: UNREADABLE,
      })),
    );
    assert.deepEqual(
      clips.map(({ label, originalName, durationMs }: ReconClip) => [label, originalName, durationMs]),
      [
        ['Lobby cam', 'Lobby cam.MP4', 2000],
        ['yard', 'yard.mp4', 2000],
      ],
    );
    // The stored name has an underscore for the space, while originalName above keeps the name as
    // it was chosen.
    assert.deepEqual(workspace.originals().sort(), ['Lobby_cam.MP4', 'yard.mp4']);
  });

  test('not into a session that a colleague deletes meanwhile, and the user is told why', async () => {
    workspace.choose('plain.mp4', read('plain.mp4'));
    // Not awaited yet, so that the session can be deleted while the import is under way.
    const adding = workspace.ask('clipAdd');
    await waitFor('the choice', () => workspace.sent.some((data) => 'phase' in data));
    // Goes straight to the database, as a change by someone else would, so the import gets no
    // notice and has to find out by itself.
    workspace.db.deleteReconSession(1, 'Bo');
    assert.match((await adding).rejected[0].reason, /^The reconstruction session changed/);
    assert.deepEqual(workspace.originals(), []);
  });

  test('not at all without ffprobe, and the user is told why', async (t) => {
    workspace.choose('plain.mp4', read('plain.mp4'));
    // Hidden only after the recording was read, because making it may need FFmpeg as well.
    hideFfmpeg(t);
    const { ok, rejected } = await workspace.ask('clipAdd');
    const reason = 'ffprobe is not available in this build';
    assert.deepEqual([ok, rejected], [false, [{ fileName: 'plain.mp4', reason }]]);
  });
});

describe('a playable copy', { skip: noFfmpeg }, () => {
  test('is made once, and goes with the last clip that needs it', async () => {
    // Two clips with the same bytes have the same hash, and so they share one playable copy.
    const clips = [await addClip('recorder.avi'), await addClip('recorder.avi')];
    const prepare = (clipId = clips[0]) => workspace.ask('preparePlayback', { clipId });
    // Two requests at once for one clip must end in the same file, so the second has to join the
    // first instead of starting its own.
    const [made, joined] = await Promise.all([prepare(), prepare()]);
    assert.deepEqual([made.strategy, joined.outPath], ['remux', made.outPath]);
    assert.deepEqual(await prepare(clips[1]), { ...made, strategy: 'cached' });
    assert.ok(workspace.granted.includes(made.outPath));
    // The last message still belongs to the first clip, so the request served from the cache
    // reported no progress.
    assert.deepEqual(workspace.sent.at(-1), { clipId: clips[0], percent: 100, strategy: 'remux' });

    // The copy must outlast the first clip, since the second still uses it. It goes when deleting
    // the session takes the last clip along.
    await workspace.ask('clipRemove', { clipId: clips[0] });
    assert.equal((await workspace.ask('resolvePlaybackProxy', { clipId: clips[1] })).status, 'cached');
    await workspace.ask('sessionDelete');
    assert.ok(!fs.existsSync(made.outPath));
  });

  describe('is given up', () => {
    // Each row holds what interrupts the work and the reason the page must be given. A removed
    // clip and a closed database are told apart by findReasonToStop, which reads the clip again
    // and takes an error from the database as the end of the session.
    const rows: [when: string, end: (clipId: number) => Promise<unknown>, reason: RegExp][] = [
      [
        'when its clip is removed',
        (clipId) => workspace.ask('clipRemove', { clipId }),
        /^Reconstruction clip was removed while/,
      ],
      [
        'when the session ends',
        async () => workspace.db.db.close(),
        /^Playback .* because the session has ended\.$/,
      ],
      [
        'at the end of the application',
        () => workspace.quit(),
        /^FFmpeg stopped because QEL is shutting down$/,
      ],
      [
        'for maintenance',
        () => withWorkspaceMaintenance(workspace.context.dataDir, 'reset', () => {}),
        /under maintenance/,
      ],
    ];
    for (const [when, end, reason] of rows) {
      test(when, async () => {
        // The recording is this long so that FFmpeg is still at work when the interruption comes.
        const clipId = await addClip('ten-hours.avi');
        const preparing = workspace.ask('preparePlayback', { clipId });
        // The first percentage proves that FFmpeg is running. Ending earlier could hit the checks
        // before it and test something else.
        await waitFor('FFmpeg', () => workspace.sent.some((data) => 'percent' in data));
        await end(clipId);
        // The request resolves with a reason instead of rejecting, because the handler turns a
        // preparation that was given up into a refusal.
        assert.match((await preparing).reason, reason);
      });
    }
  });

  test('of a recording with pauses is silent in them', async () => {
    const { outPath } = await workspace.ask('preparePlayback', { clipId: await addClip('motion.mts') });
    // The filter reports only silences of at least 11 seconds, and the null output decodes
    // everything without writing a file. FFmpeg prints its findings to stderr, so that is what
    // gets matched.
    const listen = ['-i', outPath, '-af', 'silencedetect=duration=11', '-f', 'null', '-'];
    const { stderr } = spawnSync('ffmpeg', ['-nostdin', ...listen], { encoding: 'utf8' });
    assert.match(stderr, /silence_duration: 1[12]\./); // Browsers would skip a gap.
  });

  test('of an HDR recording has the 8 bits that every decoder can read', async () => {
    const { outPath } = await workspace.ask('preparePlayback', { clipId: await addClip('phone-hevc.mp4') });
    assert.deepEqual((await probeFile(outPath)).picture, { codec: 'h264', pixelFormat: 'yuv420p' });
  });

  test('is neither made nor shown for a file that has changed', async () => {
    const clipId = await addClip('plain.mp4');
    const [clip] = await workspace.ask('clipList');
    alterOriginal(clip.filePath, 'changed');
    // These four requests all open the clip before doing anything else, so each must reject, even
    // the one that merely looks for a copy.
    for (const verb of ['clipPlaybackUrl', 'clipProbe', 'resolvePlaybackProxy', 'preparePlayback']) {
      await assert.rejects(workspace.ask(verb, { clipId }), /has changed since import/);
    }
    // A rejection alone wouldn't show this: no file may have been granted to the page before the
    // check failed.
    assert.deepEqual(workspace.granted, []);
  });

  test('is made of a file without a recorded hash only if it lies in the workspace', async () => {
    await addClip('plain.mp4');
    const [{ filePath }] = await workspace.ask('clipList');
    // The same bytes as the file inside the workspace, so only the location can make the
    // difference between the two rows.
    const elsewhere = workspace.choose('private.mp4', fs.readFileSync(filePath));
    const rows = [filePath, elsewhere].map((path) => ({ ...CLIP, filePath: path }));
    const [inside, clipId] = workspace.db.addReconClips(1, rows, 'Ana');
    assert.equal((await workspace.ask('preparePlayback', { clipId: inside })).ok, true);
    for (const verb of ['clipPlaybackUrl', 'clipProbe', 'resolvePlaybackProxy', 'preparePlayback']) {
      await assert.rejects(workspace.ask(verb, { clipId }), /can't be proven to be the original/);
    }
  });
});

test('the log names neither videos nor sessions, since it outlives their case', {
  skip: noFfmpeg,
}, async () => {
  const session = await workspace.ask('sessionCreate', { caseId: 1, payload: { title: 'Ada Fisk' } });
  await workspace.ask('sessionGet', { sessionId: session.id });
  workspace.choose('Ada Fisk.avi', read('recorder.avi'));
  workspace.choose('Ada Fisk.txt', 'text');
  // The chosen file is gone before the import starts. An error about a missing file usually quotes
  // its path, which is the kind of text that could carry the name into the log.
  fs.rmSync(workspace.choose('Ada Fisk 2.avi', ''));
  const { ids, rejected } = await workspace.ask('clipAdd');
  assert.equal(rejected.length, 2);
  assert.ok((await workspace.ask('preparePlayback', { clipId: ids[0] })).ok);
  const log = fs.readFileSync(reconLogger.getDiagnostics().currentLog, 'utf8');
  // Shows that the log was really written, since the search below would also find nothing in an
  // empty one.
  assert.match(log, /FFmpeg process settled/);
  // The dot in the pattern stands for any character, so it catches "Ada Fisk" as well as a stored
  // name such as "Ada_Fisk".
  assert.deepEqual(
    log.split('\n').filter((line) => /Ada.Fisk/.test(line)),
    [],
  );
});

test('a clip has an end only after its start', async () => {
  const [clipId] = workspace.db.addReconClips(1, [CLIP], 'Ana');
  // With its offset the start is 09:00:00 UTC, one second before the end. Compared as text,
  // "10:00" would come after "09:00:01", so the pair passes only if instants are compared.
  const [start, end] = ['2024-01-15T10:00:00+01:00', '2024-01-15T09:00:01.000Z'];
  const refused: [patch: object, message: RegExp][] = [
    [{ clipEndAt: end }, /^Clip end requires a clip start\.$/],
    [{ clipStartAt: start, clipEndAt: start }, /^Clip end must be after clip start\.$/],
    [{ clipStartAt: 'Door 5' }, /^Clip start must be a valid date and time\.$/],
  ];
  for (const [patch, message] of refused) {
    await assert.rejects(workspace.ask('clipUpdate', { clipId, patch }), { message });
  }
  // The patch also carries a filePath, and the last assertion shows that it doesn't reach the
  // record.
  await workspace.ask('clipUpdate', { clipId, patch: { clipStartAt: start, clipEndAt: end, filePath: 'x' } });
  // Clearing the start alone is refused because the stored end would remain without one. The times
  // read afterwards are therefore those of the update before.
  await assert.rejects(workspace.ask('clipUpdate', { clipId, patch: { clipStartAt: null } }), /requires/);
  const { clipStartAt, clipEndAt, filePath } = workspace.db.getReconClip(clipId ?? 0) ?? {};
  assert.deepEqual([clipStartAt, clipEndAt, filePath], ['2024-01-15T09:00:00.000Z', end, CLIP.filePath]);
});

test('notes that two people have written hold both texts', async () => {
  const [clipId = 0] = workspace.db.addReconClips(1, [CLIP], 'Ana');
  // The second argument is the text the writer had in view, which lets the update notice that the
  // notes have changed since.
  const write = (notes: string, before: string) =>
    workspace.ask('clipUpdate', { clipId, patch: { notes, expected: { notes: before } } });
  await write('Blue van', '');
  await write('Blue van\nTwo men', 'Blue van');
  // This writer still saw "Blue van" while "Two men" had already been added. The new first line is
  // merged with the stored text, so neither addition is lost.
  await write('Driver limps\nBlue van', 'Blue van');
  assert.equal(workspace.db.getReconClip(clipId)?.notes, 'Driver limps\nBlue van\nTwo men');
});
