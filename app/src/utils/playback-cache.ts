/**
 * Copies of videos that the window can play, made once for this Windows user and each case. They are derived from the
 * originals, so any of them may be deleted at any time. Nothing about them is kept in memory, because workers purge
 * cases, too. A copy's modification time tells when it was last used.
 */
import { type Dirent, lstatSync, mkdirSync, promises, readdirSync, utimesSync } from 'node:fs';
import { dirname, extname, join } from 'node:path';
import { QelError } from '../shared/errors.ts';
import { KEPT_COPIES } from '../shared/recon/playback-copies.ts';
import { appLocalPaths } from './app-local-paths.ts';
import { type CheckedPath, vouchChecked } from './files/checked-path.ts';
import { removeFile, removeTreeSync, renamePath } from './files/rename-remove.ts';

const PREFIX = 'qel-proxy-';
/** Stands for the way in which copies are made. Change it with that way, and older copies are no longer used. */
export const PLAYBACK_PROFILE = 'recon-stableedit-v3';
const WORK_FOLDER = '.work';
const KEPT_MS = 7 * 24 * 3_600_000;
const KEPT_BYTES = 80 * 1024 ** 3;

export type PlaybackStrategy = 'remux' | 'transcode';

/** Clips of a case with the same content share their copies. */
export interface CopiedVideo {
  readonly caseId: number;
  /** The original's SHA-256, or another text that begins no other video's. */
  readonly content: string;
}

export interface Removal {
  readonly purged: number;
  /** How many files could not be deleted. */
  readonly errors: number;
}

interface Copy {
  readonly path: string;
  readonly name: string;
  readonly sizeBytes: number;
  readonly usedAt: number;
}

export type PlaybackCache = ReturnType<typeof createPlaybackCache>;

export const playbackKey = ({ content }: CopiedVideo): string => `${PLAYBACK_PROFILE}-${content}`;

export function createPlaybackCache(root = appLocalPaths().reconPlaybackCache, keptBytes = KEPT_BYTES) {
  const folderOf = (caseId: number) => join(caseFolder(root, caseId), PLAYBACK_PROFILE);
  /** Older versions kept their copies in the root itself. */
  const allFolders = () => [root, ...subfolders(join(root, 'cases')).flatMap(subfolders)];

  /** Deletes what has not been used for long or is too much, and what a crash left unfinished. */
  async function sweep(): Promise<Removal> {
    const folders = allFolders();
    const unfinished = folders
      .flatMap((folder) => copiesIn(join(folder, WORK_FOLDER)))
      .filter(({ usedAt }) => usedAt < performance.timeOrigin);
    const copies = folders.map(copiesIn);
    const oldest = Date.now() - KEPT_MS;
    const isRecent = ({ usedAt }: Copy, index: number) => usedAt >= oldest && index < KEPT_COPIES;
    const recent = copies.flatMap((ofFolder) => ofFolder.filter(isRecent));
    const kept = new Set(withinBudget(recent, keptBytes));
    return remove([...unfinished, ...copies.flat().filter((copy) => !kept.has(copy))]);
  }

  /**
   * Removes the copies of all other videos than these. Pass those that the cases have: another user may have removed a
   * video, a case or everything.
   */
  function removeAllBut(videos: readonly CopiedVideo[]): Promise<Removal> {
    const videosIn = Map.groupBy(videos, ({ caseId }) => caseFolder(root, caseId));
    const isKept = ({ path, name }: Copy) =>
      videosIn.get(dirname(dirname(path)))?.some(({ content }) => name.includes(`-${content}-`));
    return remove(
      allFolders()
        .flatMap(copiesIn)
        .filter((copy) => !isKept(copy)),
    );
  }

  return {
    /** Returns the path of a copy, or null. */
    find(video: CopiedVideo, only: PlaybackStrategy | '' = ''): CheckedPath | null {
      const start = startOfName(video) + only;
      const found = copiesIn(folderOf(video.caseId)).find(
        ({ name, sizeBytes }) => sizeBytes > 0 && name.startsWith(start),
      );
      if (!found) return null;
      const now = new Date();
      try {
        utimesSync(found.path, now, now);
        return vouchChecked(found.path);
      } catch {
        return null; // It has just been deleted.
      }
    },

    /** Whether there is a copy that was made in an older way. */
    hasOutdated: ({ caseId, content }: CopiedVideo): boolean =>
      subfolders(caseFolder(root, caseId))
        .filter((folder) => folder !== folderOf(caseId))
        .some((folder) => copiesIn(folder).some(({ name }) => name.includes(`-${content}-`))),

    /** Returns a path for a copy that is being made. */
    workPath(caseId: number, name: string): string {
      const folder = join(folderOf(caseId), WORK_FOLDER);
      mkdirSync(folder, { recursive: true });
      return join(folder, PREFIX + name);
    },

    /** Takes over a finished copy, and returns its new path. */
    async store(workPath: string, video: CopiedVideo, strategy: PlaybackStrategy): Promise<CheckedPath> {
      const path = join(folderOf(video.caseId), startOfName(video) + strategy + extname(workPath));
      await flushFile(workPath); // After a power cut, a torn copy would be played for a week.
      await renamePath(workPath, path);
      await sweep();
      return vouchChecked(path);
    },

    removeAllBut,
    removeAll: (): Promise<Removal> => removeAllBut([]),
    sweep,
  };
}

/** Removes this Windows user's copies of a case's videos, finished or not. Throws if any of them stays. */
export function purgeCasePlaybackCache(caseId: number, root = appLocalPaths().reconPlaybackCache): void {
  const folder = caseFolder(root, caseId);
  try {
    const found = lstatSync(folder, { throwIfNoEntry: false });
    if (!found) return;
    // Removing a link would leave the copies where it points.
    if (!found.isDirectory()) throw new Error('The cache of the case is not a plain folder.');
    removeTreeSync(folder);
  } catch (cause) {
    throw new QelError(
      'QEL_CASE_PURGE_CACHE_FAILED',
      'Case purge could not remove the current Windows profile playback cache. No case records were removed.',
      { cause },
    );
  }
}

const caseFolder = (root: string, caseId: number) => join(root, 'cases', `case-${caseId}`);
const startOfName = (video: CopiedVideo) => `${PREFIX}${playbackKey(video)}-`;

/** A folder that is missing or can't be read counts as empty. */
function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

const subfolders = (folder: string): string[] =>
  entriesOf(folder)
    .filter((entry) => entry.isDirectory() && entry.name !== WORK_FOLDER)
    .map(({ name }) => join(folder, name));

/** The one that was used last comes first. */
const copiesIn = (folder: string): Copy[] =>
  entriesOf(folder)
    .filter((entry) => entry.isFile() && entry.name.startsWith(PREFIX))
    .flatMap(({ name }) => {
      const path = join(folder, name);
      const stats = lstatSync(path, { throwIfNoEntry: false });
      return stats ? [{ path, name, sizeBytes: stats.size, usedAt: stats.mtimeMs }] : [];
    })
    .sort((one, other) => other.usedAt - one.usedAt);

/** Keeps the copy that was used last, however large, and then as many as fit. */
function withinBudget(copies: readonly Copy[], budget: number): Copy[] {
  let total = 0;
  return [...copies]
    .sort((one, other) => other.usedAt - one.usedAt)
    .filter(({ sizeBytes }, index) => {
      const isKept = index === 0 || total + sizeBytes <= budget;
      if (isKept) total += sizeBytes;
      return isKept;
    });
}

async function remove(copies: readonly Copy[]): Promise<Removal> {
  const outcomes = await Promise.allSettled(copies.map(({ path }) => removeFile(path)));
  const errors = outcomes.filter(({ status }) => status === 'rejected').length;
  return { purged: copies.length - errors, errors };
}

async function flushFile(path: string): Promise<void> {
  const file = await promises.open(path, 'r+');
  try {
    await file.sync();
  } finally {
    await file.close();
  }
}
