import { codeOf } from '../../../shared/errors.ts';
import { singleFlight } from '../../flow.ts';
import { logFor, type RollingLogger } from '../../rolling-log.ts';
import { isSamePath } from '../capture/candidates.ts';
import { getIntegrityStaging } from './integrity-staging.ts';
import type {
  IntegrityStaging,
  StagingAnswer,
  StagingQuestion,
  StagingSweepResult,
} from './staging-types.ts';

/** The open workspace. */
export interface RecoveryContext<Db> {
  readonly db: Db;
  readonly dataDir: string;
}

interface RecoveryOptions<Db> {
  /** Null while no workspace is open; may throw while it refuses access. */
  readonly getContext: () => RecoveryContext<Db> | null;
  readonly scanReferences: (
    db: Db,
    question: StagingQuestion,
    isSameWorkspace: () => boolean,
  ) => Promise<StagingAnswer>;
  readonly getStaging?: () => IntegrityStaging;
  readonly log?: Pick<RollingLogger, 'info' | 'warn'>;
}

export type RecoveryOutcome =
  | StagingSweepResult
  | { readonly deferred: true; readonly reason: 'workspace_unavailable' | 'recovery_unavailable' };

const MAX_REASONS = 8;

/** Cleans up what ended processes left in staging, after checking each folder against the open case database. */
export function createIntegrityStagingRecovery<Db>({
  getContext,
  scanReferences,
  getStaging = getIntegrityStaging,
  log = logFor('staging'),
}: RecoveryOptions<Db>) {
  async function recover(): Promise<RecoveryOutcome> {
    const context = getContext();
    if (!context) return { deferred: true, reason: 'workspace_unavailable' };
    const { db, dataDir } = context;
    const isSameWorkspace = () => {
      const now = getContext();
      return now?.db === db && now.dataDir === dataDir;
    };
    const result = await getStaging().sweep({
      async askDatabase(question) {
        const answer = await scanReferences(db, question, isSameWorkspace);
        const { journal } = question;
        // Only the intake's own workspace can tell whether it was registered.
        const isOurs = journal && isSamePath(journal.context.workspaceId, dataDir);
        return isOurs ? answer : { ...answer, registration: 'unknown' };
      },
    });
    report(result);
    return result;
  }

  /** Logs counts and codes only; paths and ids are private. */
  function report({
    removed,
    preserved,
    pendingPublications,
    bytesRemoved,
    failures,
  }: StagingSweepResult): void {
    const counts = { removed, preserved, pendingPublications, bytesRemoved, unresolved: failures.length };
    if (failures.length) {
      const codes = failures.map(({ reason }) =>
        /^[\w.-]{1,64}$/.test(reason) ? reason : 'cleanup_unresolved',
      );
      const reasons = [...new Set(codes)].slice(0, MAX_REASONS);
      log.warn('Integrity staging recovery kept temporary folders it could not clear.', {
        ...counts,
        reasons,
      });
    } else if (removed || pendingPublications) {
      log.info('Integrity staging recovery completed.', counts);
    }
  }

  /** Never rejects, since it runs on a timer. Whatever remains waits for the next run. */
  const run = singleFlight(async (): Promise<RecoveryOutcome> => {
    try {
      let outcome = await recover();
      // Leftovers may be what fills the disk: don't wait for the next timer while there is progress.
      while ('more' in outcome && outcome.more && (outcome.removed || outcome.bytesRemoved))
        outcome = await recover();
      return outcome;
    } catch (error) {
      const code = codeOf(error) || 'STAGING_RECOVERY_UNAVAILABLE';
      log.warn('Integrity staging recovery deferred.', { code });
      return { deferred: true, reason: 'recovery_unavailable' };
    }
  });
  return { run };
}
