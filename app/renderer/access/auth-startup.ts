/*
 * Takes a signed-in user through the status check, the automatic unlock, the opening of the
 * workspace and, if needed, the acknowledgement of a recovery. A run ends at the dashboard or at
 * the unlock screen, or it is canceled. Runs share `newestRun`, which tells a run whether it is
 * still the current one, and `state.dbEncryption`, which holds the last known encryption status.
 * `watchPhases` times each run separately.
 */
import type { CaseDbEncryptionStatus } from '../../src/shared/backup/encryption.ts';
import type { DbAutoUnlockResult } from '../../src/shared/channels/access.ts';
import type {
  BootstrapResult,
  OpenedWorkspace,
  RecoveredWorkspace,
} from '../../src/shared/channels/workspace.ts';
import type { PageContext } from '../page/context.ts';
import type { bootstrap } from '../page/workspace.ts';

/** `canceled`: a newer start or the end of the session superseded this run. */
export type StartupOutcome = 'opened' | 'locked' | 'canceled';

export interface LockedDatabase {
  /** Set when a damaged database was quarantined and an administrator must acknowledge it. */
  readonly recovery: RecoveredWorkspace['recovery'] | null;
  /** Why the passphrase remembered on this device failed. */
  readonly error: string;
}

export interface StartupNeeds {
  readonly api: Pick<PageContext['api'], 'dbEncryptionStatus' | 'dbAutoUnlockEncryption'>;
  readonly state: Pick<PageContext['state'], 'dbEncryption'>;
  readonly bootstrap: typeof bootstrap;
  readonly setStartupPhase: (phase: string) => void;
  readonly showUnlockScreen: (locked: LockedDatabase) => void;
  /** Resolves once an administrator has acknowledged the recovery. */
  readonly showRecoveryAcknowledgement: (recovery: RecoveredWorkspace['recovery']) => Promise<void>;
  readonly openDashboard: (opened: OpenedWorkspace, isCurrent: () => boolean) => void;
}

const REMEMBERED_UNLOCK_GONE =
  'The saved database unlock on this device is no longer available. Enter the passphrase to continue.';

/** Leads from the sign-in screens to the dashboard, or to whatever keeps the workspace closed. */
export function createAuthStartup(needs: StartupNeeds) {
  const { api, state } = needs;
  // Only ever grows. If run 1 is under way and the session ends, this becomes 2, so run 1 is no
  // longer current and the next start is run 3.
  let newestRun = 0;

  async function continueIntoAppAfterAuth(unlockError = ''): Promise<StartupOutcome> {
    const thisRun = ++newestRun;
    const isCurrent = () => newestRun === thisRun;
    const phases = watchPhases(thisRun);
    let error = unlockError;

    function beginPhase(phase: string): void {
      phases.begin(phase);
      needs.setStartupPhase(phase);
    }

    /** Every await goes through here, so that a superseded run stops at its next step. */
    async function answerOf<Answer>(asked: Promise<Answer>): Promise<Answer> {
      const answer = await asked;
      // Without this check, an overtaken run would go on to change `state` or show a screen over
      // the newer run's. The `catch` below turns the error into 'canceled'.
      if (!isCurrent()) throw new Error('The start was overtaken.');
      return answer;
    }

    /** Returns whether the passphrase that this device remembers has opened the database. */
    async function autoUnlock(): Promise<boolean> {
      if (state.dbEncryption?.isDatabaseMissing) return false;
      // A failed call counts as no answer: the start goes on and `error` keeps its text.
      const asked = api.dbAutoUnlockEncryption().catch((): DbAutoUnlockResult | null => null);
      const answer = await answerOf(asked);
      const isRefused =
        answer?.reason === 'saved_unlock_unavailable' || answer?.reason === 'saved_unlock_invalid';
      // Other failures leave the known status alone, as does an answer that carries none.
      if (answer?.ok || isRefused) state.dbEncryption = answer.status ?? state.dbEncryption;
      if (isRefused) error = answer.error || REMEMBERED_UNLOCK_GONE;
      return answer?.ok === true;
    }

    async function refreshSecurityStatus(): Promise<CaseDbEncryptionStatus | null> {
      const status = await answerOf(api.dbEncryptionStatus().catch(() => null));
      // A failed check keeps the older status in `state`, but the caller still gets null and so
      // treats nothing as remembered.
      state.dbEncryption = status ?? state.dbEncryption;
      return status;
    }

    async function openWorkspace(): Promise<BootstrapResult> {
      const opened = await answerOf(needs.bootstrap({ isCurrent }));
      if ('canceled' in opened) throw new Error('The start was overtaken.');
      return opened;
    }

    try {
      beginPhase('Checking workspace...');
      const status = await refreshSecurityStatus();
      const isRemembered =
        status?.enabled && status.deviceRemember.configured && status.deviceRemember.available;
      if (isRemembered) await autoUnlock();

      beginPhase('Loading cases...');
      let opened = await openWorkspace();
      // Unlocks here only if that wasn't tried above, so a wrong passphrase is tried once per run.
      // This covers a status that failed or that called the saved passphrase unavailable. The
      // workspace is opened again only after a successful unlock.
      if (isLocked(opened) && !isRemembered && (await autoUnlock())) opened = await openWorkspace();
      if (isLocked(opened)) {
        await refreshSecurityStatus();
        needs.showUnlockScreen({ recovery: recoveryOf(opened), error });
        return 'locked';
      }

      const recovery = recoveryOf(opened);
      if (recovery) {
        beginPhase('Reviewing database recovery...');
        await answerOf(needs.showRecoveryAcknowledgement(recovery));
        beginPhase('Reopening recovered workspace...');
        // The first answer held only the recovery; the settings that the dashboard needs come with
        // this second opening.
        opened = await openWorkspace();
      }
      // Also narrows the type for `openDashboard`. A second answer that is locked or still reports
      // a recovery ends here.
      if (!('settings' in opened)) {
        throw new Error('The corrupt database recovery acknowledgement did not release the workspace.');
      }
      beginPhase('Checking database security...');
      await refreshSecurityStatus();
      beginPhase('Opening dashboard...');
      needs.openDashboard(opened, isCurrent);
      return 'opened';
    } catch (failure) {
      // Covers real failures too: if a request is rejected after the session ended, the caller
      // gets 'canceled' and no error.
      if (!isCurrent()) return 'canceled';
      throw failure;
    } finally {
      phases.end();
    }
  }

  return {
    continueIntoAppAfterAuth,
    /** Cancels any start that is under way. */
    invalidateSession(): void {
      // No run has the new number, so a run under way stops once its pending answer arrives.
      newestRun += 1;
    },
  };
}

export type AuthStartup = ReturnType<typeof createAuthStartup>;

const isLocked = (opened: BootstrapResult): boolean => 'dbLocked' in opened && opened.dbLocked;
const recoveryOf = (opened: BootstrapResult): RecoveredWorkspace['recovery'] | null =>
  'recovery' in opened ? opened.recovery : null;

const SLOW_MS = 5000;

/** Logs how long each phase took, to diagnose slow starts. */
function watchPhases(runId: number) {
  const startedAt = performance.now();
  let phaseStartedAt = startedAt;
  let phase = '';
  let slowTimer: ReturnType<typeof setTimeout> | undefined;
  const note = (event: string, since: number) =>
    console.info(
      `[auth-startup] ${event}`,
      `run ${runId}`,
      phase,
      `${Math.round(performance.now() - since)} ms`,
    );

  function complete(): void {
    clearTimeout(slowTimer);
    // The phase is empty before the first `begin`, so nothing is logged as complete then.
    if (phase) note('phase_complete', phaseStartedAt);
  }
  return {
    begin(next: string): void {
      complete();
      phase = next;
      phaseStartedAt = performance.now();
      // Fires at most once per phase, while it is still running; `complete` clears it when the
      // next phase begins or the run ends.
      slowTimer = setTimeout(() => note('phase_slow', phaseStartedAt), SLOW_MS);
    },
    end(): void {
      complete();
      // Emptied so that the closing line, which gives the time of the whole run, doesn't name the
      // last phase.
      phase = '';
      note('run_complete', startedAt);
    },
  };
}
