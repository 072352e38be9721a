import type { RecoveryCodes } from '../../src/shared/channels/access.ts';
import type { Outcome } from '../../src/shared/channels/outcome.ts';
import { QelTimeFormat } from '../../src/shared/time-format.ts';
import { isoNow } from '../../src/shared/values/time.ts';
import type { PageContext } from '../page/context.ts';
import { el, make } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { provide } from '../page/operations.ts';
import { followSession, heldUser, onSessionEnd, sessionToken, updateSession } from '../page/session.ts';
import { hideOverlay, runAction, showError, showScreen, showSuccess } from './auth-view.ts';
import type { SessionLife } from './session-life.ts';

declare module '../page/operations.ts' {
  interface PageOperations {
    /** Makes a signed-in user's new codes and shows them over the application until they are saved. */
    generateRecoveryFromSettings(currentPassword: string): Promise<Outcome>;
    /** Whether this page keeps codes that a user has yet to confirm. They would be lost with it. */
    keepsRecoveryCodes(): boolean;
  }
}

/** The screen's current job. The password and the codes are dropped as soon as it ends. */
type Purpose =
  | { readonly kind: 'renew'; readonly password: string }
  | (RecoveryCodes & { readonly kind: 'save'; readonly isSettings: boolean });

interface Unconfirmed {
  readonly username: string | undefined;
  readonly made: RecoveryCodes;
  /** When the page got them. */
  readonly at: string;
}

const FAILED = 'Could not generate recovery codes. Try again.';

type Needs = Pick<PageContext, 'api'> & Pick<SessionLife, 'afterAuthSuccess' | 'endIfGone'>;

/** The one place where recovery codes can be read. The host keeps only their hashes. */
export function initCodesScreen({ api, afterAuthSuccess, endIfGone }: Needs) {
  let purpose: Purpose | null = null;
  /** What its user has yet to confirm. A lock hides the codes, and the host can't tell them again. */
  let unconfirmed: Unconfirmed | null = null;
  let isAskedBySettings = false;

  function setPurpose(next: Purpose | null): void {
    purpose = next;
    const codes = next?.kind === 'save' ? next.codes : [];
    el('auth-codes-grid').replaceChildren(...codes.map((code) => make('li', {}, code)));
    for (const id of ['auth-codes-warning', 'auth-codes-grid', 'auth-codes-keep']) {
      el(id).hidden = next?.kind !== 'save';
    }
    el('auth-codes-renew').hidden = next?.kind !== 'renew';
  }

  function showRecoveryCodes(made: RecoveryCodes, isSettings = false): void {
    unconfirmed = { username: heldUser()?.username, made, at: isoNow() };
    setPurpose({ kind: 'save', ...made, isSettings });
    showScreen('codes');
  }

  /**
   * Shows the user the codes that they couldn't confirm before the workstation was locked. Returns false if there are
   * none, or if they have been used or replaced since, perhaps at another computer.
   */
  async function showUnconfirmedCodes(): Promise<boolean> {
    if (!unconfirmed || unconfirmed.username !== heldUser()?.username) return false;
    const { made, at } = unconfirmed;
    const isSameSession = followSession();
    const answer = await api.authRecoveryCount(sessionToken());
    if (!isSameSession()) return true; // Locked again: there is nothing more to show.
    if (answer.ok && answer.count === made.codes.length && answer.madeAt <= at) showRecoveryCodes(made);
    else unconfirmed = null;
    return unconfirmed !== null;
  }

  /** Makes a new set. If the session has ended meanwhile, its codes wait for the user's return, and it returns null. */
  async function makeCodes(password: string): Promise<Outcome<RecoveryCodes> | null> {
    const username = heldUser()?.username;
    const isSameSession = followSession();
    const answer = await api.authGenerateRecovery(sessionToken(), password);
    if (isSameSession()) return answer;
    if (answer.ok) unconfirmed = { username, made: answer, at: isoNow() };
    return null;
  }

  async function offerRecoveryRenewal(password: string): Promise<void> {
    const offer: Purpose = { kind: 'renew', password };
    if (unconfirmed?.username === heldUser()?.username) unconfirmed = null; // One of them may have been used since.
    setPurpose(offer);
    el('auth-codes-skip').hidden = true;
    el('auth-codes-renew-message').textContent =
      'Save a new set before continuing. New codes replace all remaining old codes.';
    showScreen('codes');
    const count = await countUnused();
    if (purpose !== offer) return;
    if (count) {
      el('auth-codes-renew-message').textContent =
        `${count} unused recovery code${count === 1 ? '' : 's'} remain. Save a new set now, or keep your remaining codes. New codes replace the old set.`;
      el('auth-codes-skip').hidden = false;
    }
    el('auth-codes-generate').focus();
  }

  /** Returns the number of unused codes; 0 means that the user needs new ones. */
  async function countUnused(): Promise<number> {
    const answer = await api.authRecoveryCount(sessionToken()).catch(() => ({ ok: false }) as const);
    return answer.ok && !answer.required ? answer.count : 0;
  }

  async function generate(): Promise<void> {
    if (purpose?.kind !== 'renew') return;
    const answer = await makeCodes(purpose.password);
    if (answer?.ok) showRecoveryCodes(answer);
    else if (answer && !(await endIfGone())) showError(FAILED);
  }

  async function skip(): Promise<void> {
    const offer = purpose;
    const count = await countUnused();
    if (purpose !== offer) return;
    if (count) {
      if (await afterAuthSuccess()) setPurpose(null);
      return;
    }
    el('auth-codes-skip').hidden = true;
    showError('Save a new set of recovery codes before continuing.');
  }

  async function finish(): Promise<void> {
    const shown = purpose;
    if (shown?.kind !== 'save') return;
    const { generation, ...saved } = shown;
    if (generation) {
      const answer = await api.authAcknowledgeRecovery(sessionToken(), generation);
      if (answer.ok) unconfirmed = null;
      if (purpose !== shown) return;
      if (!answer.ok) {
        unconfirmed = null; // The next sign-in leads to a new set.
        if (await endIfGone()) return;
        return showError(
          'Could not confirm your saved recovery codes. Try again or sign in again to generate a new set.',
        );
      }
      purpose = saved; // The codes are acknowledged: another press only retries opening the workspace.
      updateSession({ requireRecoveryRenewal: false });
    }
    unconfirmed = null;
    if (saved.isSettings) {
      setPurpose(null);
      hideOverlay();
      document.getElementById('users-recovery-generate')?.focus();
    } else if (await afterAuthSuccess()) {
      setPurpose(null);
    }
  }

  async function copyAll(): Promise<void> {
    try {
      await navigator.clipboard.writeText(shownCodes().join('\n'));
      showSuccess('Recovery codes copied to clipboard.');
    } catch {
      showError('Could not copy - please select and copy manually.');
    }
  }

  const shownCodes = (): readonly string[] => (purpose?.kind === 'save' ? purpose.codes : []);

  async function generateRecoveryFromSettings(currentPassword: string): Promise<Outcome> {
    const refuse = (error: string) => ({ ok: false, error }) as const;
    if (!sessionToken()) return refuse('Sign in again to generate recovery codes.');
    if (!currentPassword) return refuse('Enter your current password.');
    if (isAskedBySettings || purpose) return refuse('Finish the current recovery-code action first.');
    isAskedBySettings = true;
    try {
      const answer = await makeCodes(currentPassword);
      if (!answer) return refuse('Your session changed. Sign in again.');
      if (!answer.ok) return answer;
      showRecoveryCodes(answer, true);
      return { ok: true };
    } catch {
      return refuse(FAILED);
    } finally {
      isAskedBySettings = false;
    }
  }

  provide({ generateRecoveryFromSettings, keepsRecoveryCodes: () => unconfirmed !== null });
  onSessionEnd(() => setPurpose(null));
  onMarkup('data-qel-action', {
    'auth-codes-generate': (button: HTMLButtonElement) =>
      runAction(button, { label: 'Generating...', work: generate, failure: FAILED }),
    'auth-codes-skip': (button: HTMLButtonElement) =>
      runAction(button, {
        label: 'Continuing...',
        work: skip,
        failure: 'Could not check your remaining codes. Try again.',
      }),
    'auth-codes-done': (button: HTMLButtonElement) =>
      runAction(button, {
        label: 'Continuing...',
        work: finish,
        failure: 'Could not continue. Your recovery codes are still shown; please try again.',
      }),
    'auth-codes-copy': copyAll,
    'auth-codes-download': (_button, { detail }) =>
      detail < 2 && // The page stays usable beside the save dialog, so a double click would open two.
      api.offerFile({
        title: 'Save Recovery Codes',
        name: 'qel-recovery-codes.txt',
        text: recoveryCodesText(shownCodes()),
      }),
  });
  return { showRecoveryCodes, showUnconfirmedCodes, offerRecoveryRenewal };
}

const recoveryCodesText = (codes: readonly string[]): string =>
  [
    `${qelMeta.productName} - Recovery Codes`,
    '='.repeat(37),
    'Keep these codes somewhere safe. Each code can only be used once.',
    '',
    ...codes,
    '',
    `Generated: ${QelTimeFormat.formatLocalDateTime(new Date(), { includeSeconds: true })}`,
  ].join('\n');
