import { mergeMembers } from '../merge-members.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { createCopiedVideos } from './copied-videos.ts';
import { createMappingTemplates } from './mapping-templates.ts';
import { createReconAssets } from './recon-assets.ts';
import { createReconClips } from './recon-clips.ts';
import { createReconEvents } from './recon-events.ts';
import { createReconMapClips } from './recon-map-clips.ts';
import { createReconSessions } from './recon-sessions.ts';
import { createReconSources } from './recon-sources.ts';
import { createReconOriginals } from './removed-originals.ts';

/**
 * Timeline reconstruction: sessions with their logs, events and videos. A change is refused only in an archived case, and
 * the removal of originals also in one that is on hold.
 */
export function createReconRepository(unit: CaseUnit) {
  const events = createReconEvents(unit);
  return mergeMembers(
    createReconSessions(unit),
    createReconSources(unit, events),
    events,
    createReconClips(unit),
    createReconMapClips(unit),
    createCopiedVideos(unit),
    createMappingTemplates(unit),
    createReconAssets(unit),
    createReconOriginals(unit),
  );
}
