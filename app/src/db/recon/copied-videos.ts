/*
 * Lists, straight from the clip table, which playable copies the cases call for.
 */
import type { CopiedVideo } from '../../utils/playback-cache.ts';
import type { CaseUnit } from '../unit-of-work.ts';

export interface CopiedVideos {
  /** The videos of all cases, as their playable copies are named. */
  listCopiedVideos(): CopiedVideo[];
}

export function createCopiedVideos({ db }: CaseUnit): CopiedVideos {
  // An empty or null hash falls through to the clip's id. DISTINCT compares the normalised text,
  // so 'AA' and ' aa ' give one row per case.
  const list = db.prepare<[], CopiedVideo>(`
    SELECT DISTINCT case_id AS caseId,
      coalesce(nullif(lower(trim(file_hash)), ''), 'recon-clip-' || clip.id) AS content
    FROM recon_clips clip JOIN recon_sessions session ON session.id = clip.session_id`);
  return { listCopiedVideos: () => list.all() };
}
