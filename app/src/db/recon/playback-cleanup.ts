import type { CaseUnit } from '../unit-of-work.ts';

interface Removal {
  readonly purged: number;
  readonly errors: number;
}

/** The playable copies of clips that this Windows user has. Files that can't be removed are counted, not thrown. */
export interface PlaybackCache {
  /** Forgets where the copy of a clip was found last. */
  purgeCacheEntry(clipId: number): unknown;
  /** The name under which the copies of one file are kept. */
  buildCacheKey(token: string): string | null;
  purgeCacheKey(cacheKey: string, options: { readonly caseId: number }): Removal;
}

export interface ClipCacheEntry {
  readonly clipId: number;
  readonly caseId: number;
  /** Clips of a case with one hash share their copies. */
  readonly fileHash: string | null;
}

export interface PlaybackCleanup {
  /** What a clip or the clips of a session have in the cache. Read it before they are deleted. */
  collectClipCacheEntries(
    scope: { readonly clipId: number } | { readonly sessionId: number },
  ): ClipCacheEntry[];
  /** Removes the copies of deleted clips, except those that another clip of their case still uses. */
  cleanupPlaybackCacheEntries(entries: readonly ClipCacheEntry[]): void;
}

const FILE_HASH = "nullif(lower(trim(clip.file_hash)), '')";

export function createPlaybackCleanup({ db }: CaseUnit, cache: PlaybackCache): PlaybackCleanup {
  const entriesWhere = (condition: string) =>
    db.prepare<[id: number], ClipCacheEntry>(`
      SELECT clip.id AS clipId, session.case_id AS caseId, ${FILE_HASH} AS fileHash
      FROM recon_clips clip JOIN recon_sessions session ON session.id = clip.session_id
      WHERE ${condition} = ?`);
  const entriesOfClip = entriesWhere('clip.id');
  const entriesOfSession = entriesWhere('session.id');
  const clipWithHash = db.prepare<[caseId: number, fileHash: string]>(`
    SELECT 1 FROM recon_clips clip JOIN recon_sessions session ON session.id = clip.session_id
    WHERE session.case_id = ? AND ${FILE_HASH} = ?`);

  return {
    collectClipCacheEntries: (scope) =>
      'clipId' in scope ? entriesOfClip.all(scope.clipId) : entriesOfSession.all(scope.sessionId),

    cleanupPlaybackCacheEntries(entries) {
      for (const { clipId, caseId, fileHash } of entries) {
        cache.purgeCacheEntry(clipId);
        if (fileHash && clipWithHash.get(caseId, fileHash)) continue;
        const key = cache.buildCacheKey(fileHash ?? `recon-clip-${clipId}`);
        if (key) cache.purgeCacheKey(key, { caseId });
      }
    },
  };
}
