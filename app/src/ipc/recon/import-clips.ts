/*
 * Adds videos that the user chooses to a reconstruction session. After the dialog, the selection
 * is handled as video work that a signal can abort. Each file is probed and taken in on its own,
 * so a bad one is listed as rejected while the others go on, and all accepted ones are then
 * registered in a single step. The list of added videos grows in step with the batch, and the
 * registration joins the two by index.
 */
import { basename, dirname, parse } from 'node:path';
import { supportedReconExtensions } from '../../media/recon-file-types.ts';
import { MEDIA_PROGRAM_FAILED } from '../../media/run-media-program.ts';
import { codeOf, messageOf, QelError } from '../../shared/errors.ts';
import type { ReconCanceled, ReconClipAddResult } from '../../shared/recon/recon-answers.ts';
import {
  flagsOf,
  inspectFileIdentity,
  isFileJobAuthorityRefusal,
  isFileUnchanged,
  type OriginalBatch,
  type PickedPath,
  removeDirIfExists,
  takeInOriginals,
} from '../../utils/files/index.ts';
import type { Call } from '../access/call.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { resolveDialogOwnerWindow } from '../outputs/dialog-owner.ts';
import { videoFacts, videoHashes } from './clip-videos.ts';
import { describeFailure, reconLogger } from './recon-log.ts';
import {
  assertLocalReconPath,
  plainReconFileFailure,
  type ReconAuthority,
  reconAuthority,
  SESSION_CHANGED,
} from './recon-originals.ts';
import type { VideoWork } from './video-work.ts';

type Context = Pick<IpcHandlerContext, 'caseDb' | 'dataDir' | 'shell'> & { readonly work: VideoWork };

/**
 * What the registration needs besides the batch's own data: the path the user picked and the
 * length found by the probe.
 */
interface AddedVideo {
  readonly importedFrom: PickedPath;
  readonly durationMs: number;
}

interface Selection {
  readonly sessionId: number;
  readonly filePaths: readonly PickedPath[];
  readonly shownFrom: number | undefined;
}

/** How many originals can be registered together. */
const MAX_SELECTED = 2048;
const NOTHING_ADDED = 'No supported video clips were added.';

/** Lets the user choose videos, and takes in those that can be read. `shownFrom` is that of `addReconClips`. */
export async function importReconClips(
  context: Context,
  call: Call,
  sessionId: number,
  shownFrom?: number,
): Promise<ReconClipAddResult | ReconCanceled> {
  const { shell, work } = context;
  const { request } = call;
  const authority = reconAuthority(context, call, sessionId);
  const picker = {
    title: 'Add Video Clip(s)',
    choose: 'files',
    filters: [{ name: 'Video Files', extensions: supportedReconExtensions('clip') }],
  } as const;
  const { filePaths } = await shell.dialogs.showOpenDialog(picker, resolveDialogOwnerWindow(shell, request));
  if (!filePaths.length) return { ok: false, canceled: true };
  // Tested before any file is touched. A choice of 2,049 videos is refused as a whole, not cut to
  // the first 2,048.
  if (filePaths.length > MAX_SELECTED) {
    return { ok: false, ids: [], rejected: [], reason: 'Select at most 2,048 videos at a time.' };
  }
  const fileCount = filePaths.length;
  request.window.send('recon:clipImportProgress', { sessionId, phase: 'selected', fileCount });
  return work.run(({ signal }) => takeInVideos(authority, { sessionId, filePaths, shownFrom }, signal));
}

async function takeInVideos(
  authority: ReconAuthority,
  { sessionId, filePaths, shownFrom }: Selection,
  signal: AbortSignal,
): Promise<ReconClipAddResult> {
  const { db, caseId } = authority;
  const batch = takeInOriginals({ ...authority, kind: 'recon-original', signal });
  const added: AddedVideo[] = [];
  const rejected: { fileName: string; reason: string }[] = [];
  // Once true it stays true, so the answer can report leftovers of a rejected file even if other
  // videos were added.
  let isCleanupIncomplete = false;
  for (const path of filePaths) {
    try {
      added.push({ importedFrom: path, durationMs: await addVideo(authority, batch, path) });
    } catch (error) {
      // An abort or a lost permission concerns the whole import and not this one file, so it ends
      // the loop instead of being listed as a rejection.
      if (signal.aborted || isFileJobAuthorityRefusal(error)) throw error;
      isCleanupIncomplete ||= flagsOf(error).cleanupIncomplete === true;
      const fileName = basename(path);
      rejected.push({ fileName, reason: reasonFor(error, { sessionId, caseId }) });
    }
  }
  // Yields false when nothing was left behind. Spreading false adds no property, so the flag is
  // present only when it is true.
  const cleanup = (isIncomplete: boolean) =>
    (isIncomplete || isCleanupIncomplete) && ({ cleanupIncomplete: true } as const);
  // There is nothing to register here, but the page still gets the reasons and the present list of
  // clips.
  if (!added.length) {
    const clips = db.listReconClips(sessionId);
    return { ok: false, ids: [], rejected, reason: NOTHING_ADDED, clips, ...cleanup(false) };
  }

  const outcome = await batch.register(
    (originals) => {
      const clips = originals.map(({ path, sizeBytes, sha256 }, index) => {
        // Relies on both lists having the same order: addVideo returns a length only after the
        // batch has answered "added", so a rejected file takes no index in either.
        const { importedFrom, durationMs } = added[index] as AddedVideo;
        // For gate.mp4 the label is "gate" and the original name "gate.mp4".
        const { name, base } = parse(importedFrom);
        return {
          filePath: path,
          fileSize: sizeBytes,
          fileHash: sha256,
          label: name,
          originalName: base,
          importedFrom,
          durationMs,
        };
      });
      // The authority is asked again at the moment of storing, because probing and copying may
      // have taken long.
      const ids = db.addReconClips(sessionId, clips, authority.assertCurrent().actor, shownFrom);
      // Keeps the hash that was just taken, tied to the file's stamp. Without a stamp there is
      // nothing to tie it to, and it is left out.
      for (const { path, identity, sha256 } of originals) {
        if (identity.stamp) videoHashes.remember(path, identity.stamp, sha256);
      }
      return { ids, clips: db.listReconClips(sessionId) };
    },
    ({ ids }, index) => `recon-clip:${ids[index]}`,
  );
  // Unlike one bad file, a failed registration concerns all videos, so it is thrown and not
  // listed.
  if (outcome.status !== 'registered') throw outcome.error;
  const { ids, clips } = outcome.result;
  reconLogger.info('Added reconstruction clips', { sessionId, caseId, clipIds: ids });
  return { ok: true, ids, rejected, reason: null, clips, ...cleanup(outcome.cleanupIncomplete) };
}

/** Returns the video's length. */
async function addVideo(
  authority: ReconAuthority,
  batch: OriginalBatch,
  picked: PickedPath,
): Promise<number> {
  const path = assertLocalReconPath('clip', picked);
  // Taken before the probe and compared again in accept, so that the length belongs to the same
  // content that is taken in.
  const selected = inspectFileIdentity(path, { allowHardLinks: true });
  const { picture, durationMs } = await videoFacts.read(path).catch((error) => {
    // A failure of the media program passes unchanged, so that reasonFor doesn't blame the video
    // for it. Other errors get the fixed sentence and keep the original as their cause.
    throw codeOf(error) === MEDIA_PROGRAM_FAILED ? error : unreadable(error);
  });
  // A file can be probed without an error and still have no picture.
  if (!picture) throw unreadable();
  const finalPath = authority.pathFor(path, 'video');
  const accept = () => isFileUnchanged(selected);
  const outcome = await batch.add({ source: { path }, finalPath, accept });
  if (outcome.status === 'added') return durationMs;
  // Skipped if the batch couldn't clean up, since its leftovers are then reported instead.
  if (!outcome.cleanupIncomplete) await removeDirIfExists(dirname(finalPath));
  throw outcome.status === 'declined'
    ? new QelError('FILE_JOB_IDENTITY_CHANGED', 'The video changed after it was probed.')
    : outcome.error;
}

const UNREADABLE = 'RECON_VIDEO_UNREADABLE';

const unreadable = (cause?: unknown) =>
  new QelError(UNREADABLE, 'The file is not a supported or readable video.', { cause });

/** The page knows the two fixed sentences, and counts their files as unsupported. */
function reasonFor(error: unknown, details: object): string {
  const [code, reason] = [codeOf(error), messageOf(error)];
  // An unreadable video is an ordinary outcome and returns before the warning is logged. Every
  // other rejection is logged.
  if (code === UNREADABLE) return reason;
  reconLogger.warn('Rejected reconstruction clip import', { ...details, ...describeFailure(error) });
  // The messages of these two codes are shown as they are. Other errors are put in plain words, so
  // their raw text doesn't reach the page.
  if (code === MEDIA_PROGRAM_FAILED || code === SESSION_CHANGED) return reason;
  return plainReconFileFailure(error, details) ?? 'The file could not be read safely.';
}
