/*
 * Connects the channels for map clips with the functions and database calls behind them. Ids pass
 * through readId or readText before they are handed on. Listing and playing need no authority,
 * while adding first obtains one for the call, which addReconMapClip checks again after its slow
 * work. Updates and removals hand the actor to the database.
 */
import { reconChannels } from '../../shared/channels/recon.ts';
import { readId, readRecord, readText } from '../../shared/values/read.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { addReconMapClip, listReconMapArtifactCandidates, readReconMapClipScene } from './map-clips.ts';
import { reconAuthority } from './recon-originals.ts';

const DONE = { ok: true } as const;

/** Locked maps: their place on the timeline, and what the page plays of them. */
export function registerReconMapClipHandlers(
  context: Pick<IpcHandlerContext, 'attach' | 'caseDb' | 'dataDir' | 'shell'>,
): void {
  const { attach, caseDb, dataDir, shell } = context;
  const { ensureDb } = caseDb;

  attach(reconChannels, {
    'recon:mapArtifactList': ({ sessionId }) =>
      listReconMapArtifactCandidates(ensureDb(), dataDir, readId(sessionId), shell),

    'recon:mapClipList': ({ sessionId }) => ensureDb().listReconMapClips(readId(sessionId)),

    'recon:mapClipScene': ({ mapClipId }) => readReconMapClipScene(ensureDb(), dataDir, readId(mapClipId)),

    'recon:mapClipAdd': (payload, call) => {
      const sessionId = readId(payload.sessionId);
      const authority = reconAuthority(context, call, sessionId);
      return addReconMapClip(authority, sessionId, readText(payload.mapArtifactId));
    },

    'recon:mapClipUpdate': (payload, { actor }) => {
      const patch = readRecord(payload.patch);
      // Without isPinned in the patch this is false, and spreading false adds no key, so the patch
      // says nothing about the pin. With it, only true pins: 1 or "true" becomes false.
      const pinned = 'isPinned' in patch && { isPinned: patch.isPinned === true };
      ensureDb().updateReconMapClip(readId(payload.mapClipId), { ...patch, ...pinned }, actor);
      return DONE;
    },

    'recon:mapClipRemove': ({ mapClipId }, { actor }) => {
      ensureDb().removeReconMapClip(readId(mapClipId), actor);
      return DONE;
    },
  });
}
