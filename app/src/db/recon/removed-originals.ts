import { targetPathKey } from '../../utils/files/index.ts';
import type { CaseUnit } from '../unit-of-work.ts';

/** The files of logs and videos whose rows have been deleted, as those rows named them. */
export interface RemovedOriginals {
  readonly caseId: number;
  readonly paths: readonly string[];
}

export interface ReconOriginals {
  /** Whether any log or video has this file. Links are not resolved. */
  isReconFileRecorded(path: string): boolean;
}

/** For `assertCaseMutable`: the originals go with their rows, so a hold on the case keeps both. */
export const REMOVES_ORIGINALS = { requireEditable: 'removing logs or videos' } as const;

export function createReconOriginals({ db }: CaseUnit): ReconOriginals {
  const similarPaths = db
    .prepare<[{ readonly path: string }], string>(`
      SELECT file_path FROM recon_sources WHERE file_path = :path COLLATE NOCASE
      UNION ALL SELECT file_path FROM recon_clips WHERE file_path = :path COLLATE NOCASE`)
    .pluck();
  return {
    isReconFileRecorded: (path) =>
      similarPaths.all({ path }).some((recorded) => targetPathKey(recorded) === targetPathKey(path)),
  };
}
