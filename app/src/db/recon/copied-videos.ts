import type { CopiedVideo } from '../../utils/playback-cache.ts';
import type { CaseUnit } from '../unit-of-work.ts';

export interface CopiedVideos {
  /**
   * The videos whose playable copies nobody needs once this clip, or the clips of this session, are deleted: no other
   * clip of the case has the same file.
   */
  listVideosOnlyIn(scope: { readonly clipId: number } | { readonly sessionId: number }): CopiedVideo[];
}

const hashOf = (clip: string) => `nullif(lower(trim(${clip}.file_hash)), '')`;

export function createCopiedVideos({ db }: CaseUnit): CopiedVideos {
  const listBy = (column: 'id' | 'session_id') =>
    db.prepare<{ readonly id: number }, CopiedVideo>(`
      SELECT DISTINCT session.case_id AS caseId, coalesce(${hashOf('clip')}, 'recon-clip-' || clip.id) AS content
      FROM recon_clips clip JOIN recon_sessions session ON session.id = clip.session_id
      WHERE clip.${column} = :id AND NOT EXISTS (
        SELECT 1 FROM recon_clips other JOIN recon_sessions owner ON owner.id = other.session_id
        WHERE owner.case_id = session.case_id AND ${hashOf('other')} = ${hashOf('clip')}
          AND other.${column} <> :id)`);
  const ofClip = listBy('id');
  const ofSession = listBy('session_id');
  return {
    listVideosOnlyIn: (scope) =>
      'clipId' in scope ? ofClip.all({ id: scope.clipId }) : ofSession.all({ id: scope.sessionId }),
  };
}
