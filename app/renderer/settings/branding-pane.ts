/*
 * Lets the user replace or remove the logo of PDF reports and shows what the host has stored.
 * Loading, uploading and removing hand the host's answer to renderBrandingState, which keeps it in
 * `shown` and redraws the preview, details, status line and buttons from it. Uploading and
 * removing both run through changeLogo, which differs only in the request and the two messages it
 * is given. While it runs, `isBusy` keeps the buttons disabled.
 */
import type { Refusal } from '../../src/shared/channels/outcome.ts';
import type { BrandingState } from '../../src/shared/settings/branding.ts';
import { QelTimeFormat } from '../../src/shared/time-format.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { keepFocus } from '../page/keep-focus.ts';
import { onMarkup } from '../page/markup.ts';
import { followSession, onSessionEnd } from '../page/session.ts';
import { provideSettingsPane } from './settings-shell.ts';

/**
 * Codes found in the diagnostics or in the message of a failed change. The text for
 * 'metadata_missing' is also the tooltip of the remove and restore buttons while nothing is
 * stored.
 */
const REASONS: ReadonlyMap<string, string> = new Map([
  ['metadata_missing', 'No custom logo is stored yet.'],
  ['metadata_mime_invalid', 'Stored logo metadata is not a supported SVG or PNG type.'],
  ['file_missing', 'The stored logo file is missing.'],
  ['file_too_large', 'Logo file must be 512 KB or smaller.'],
  ['hash_mismatch', 'The stored logo file no longer matches its saved integrity hash.'],
  ['metadata_file_mismatch', 'The stored logo file does not match its saved metadata.'],
  ['custom_invalid', 'The stored custom logo is invalid.'],
  ['branding_invalid', 'The stored custom logo is invalid.'],
  ['resolver_error', 'The custom logo could not be read.'],
]);

interface LogoChange {
  /** Resolves to null if the user cancels. */
  readonly request: () => Promise<BrandingState | Refusal | null>;
  readonly success: string;
  /** For a failure without a message. */
  readonly failure: string;
}

let context: Pick<PageContext, 'api' | 'showToast'>;
/** The host's last answer; null before the first and after a failed read. */
let shown: BrandingState | null = null;
/**
 * True for as long as changeLogo runs, which includes the time that the file dialog is open.
 */
let isBusy = false;

/** The logo of PDF reports. The pane draws only what the host answers, never what it has sent. */
export const qelBrandingSettingsUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    provideSettingsPane('branding', { open: loadBrandingPane });
    onMarkup('data-qel-action', {
      'branding-upload': brandingUpload,
      'branding-remove': brandingRemove,
      'branding-restore-default': brandingRemove,
    });
    // The next user must not see the state of the session that ended.
    onSessionEnd(() => renderBrandingState(null));
    renderBrandingState(null);
  },
});

/** A reason that is no code is a sentence already. */
const brandingReasonText = (reason: string): string => REASONS.get(reason) ?? reason;

async function loadBrandingPane(): Promise<void> {
  const isSameSession = followSession();
  try {
    renderBrandingState(await context.api.brandingGet());
  } catch (error) {
    if (isSameSession()) showFailure(null, hostMessageOf(error) || 'Could not load PDF report branding.');
  }
}

const brandingUpload = (): Promise<void> =>
  changeLogo({
    async request() {
      // Cancelling gives null, which changeLogo takes as "leave everything as it is".
      const chosen = await context.api.showOpenDialog({
        title: 'Select PDF Report Logo',
        filters: [{ name: 'Logo files', extensions: ['svg', 'png'] }],
        qelTrustPurpose: 'branding_logo',
      });
      return chosen.canceled ? null : context.api.brandingUpload({ filePath: chosen.filePaths[0] ?? '' });
    },
    success: 'PDF report logo updated.',
    failure: 'Could not update PDF report logo.',
  });

const brandingRemove = (): Promise<void> =>
  changeLogo({
    request: () => context.api.brandingRemove(),
    success: 'PDF reports will use the QEL default logo.',
    failure: 'Could not remove custom logo.',
  });

async function changeLogo({ request, success, failure }: LogoChange): Promise<void> {
  const isSameSession = followSession();
  // Taken before syncButtons, because disabling the pressed button can cost it the focus.
  const pressed = document.activeElement;
  isBusy = true;
  syncButtons();
  try {
    const answer = await request();
    // Even this early return passes through `finally`, so a cancelled dialog doesn't leave the
    // buttons disabled.
    if (!answer || !isSameSession()) return;
    // A refusal joins the rejected calls in `catch`, where its code is turned into a sentence.
    if (!answer.ok) throw new Error(answer.error);
    renderBrandingState(answer);
    context.showToast(success, 'success');
  } catch (error) {
    // The state is read anew rather than presumed unchanged after a failure. If that fails too,
    // the last one shown stays.
    const state = await context.api.brandingGet().catch(() => shown);
    // The message may be a code, a sentence or empty. An empty one is no key of REASONS, comes
    // back as '' and gives way to `failure`.
    if (isSameSession()) showFailure(state, brandingReasonText(hostMessageOf(error)) || failure);
  } finally {
    isBusy = false;
    // renderBrandingState has already synced the buttons, but with `isBusy` still true. They have
    // to be enabled here before the focus can return to one of them.
    syncButtons();
    keepFocus(pressed); // It was disabled.
  }
}

function showFailure(state: BrandingState | null, message: string): void {
  renderBrandingState(state, message);
  context.showToast(message, 'error', 10_000);
}

function renderBrandingState(state: BrandingState | null, failure = ''): void {
  shown = state;
  const preview = el<HTMLImageElement>('branding-logo-preview');
  if (state?.logoDataUri) preview.src = state.logoDataUri;
  preview.hidden = !state?.logoDataUri;
  el('branding-logo-fallback').hidden = !preview.hidden;

  // With no state all of these are undefined, so the details read "Stored: no", "Hash: none" and
  // "Uploaded: never", and the dimensions are left out.
  const { stored, valid, reason, hashShort, uploadedAt, width, height } = state?.diagnostics ?? {};
  el('branding-meta').textContent = [
    `Current source: ${state?.custom ? 'Custom logo' : 'QEL default'}`,
    `Stored: ${stored ? 'yes' : 'no'}`,
    `Hash: ${hashShort || 'none'}`,
    `Uploaded: ${uploadedAt ? QelTimeFormat.formatLocalDateTime(uploadedAt) : 'never'}`,
    ...(width && height ? [`Dimensions: ${width} x ${height}`] : []),
  ].join(' | ');

  // A failure just met outranks the stored logo's own trouble. With stored true, valid false and
  // reason 'hash_mismatch', the line reads "Stored logo is not active: The stored logo file no
  // longer matches its saved integrity hash."
  const problem =
    failure || (stored && !valid ? `Stored logo is not active: ${brandingReasonText(reason ?? '')}` : '');
  Object.assign(el('branding-status'), {
    textContent: problem || 'Applied to PDF export reports only.',
    className: problem ? 'branding-status-error' : 'branding-status-ok',
  });
  syncButtons();
}

function syncButtons(): void {
  el<HTMLButtonElement>('branding-upload-btn').disabled = isBusy;
  // Asks whether something is stored, not whether it is in use, so that an invalid logo can still
  // be removed.
  const isStored = Boolean(shown?.diagnostics.stored);
  for (const id of ['branding-remove-btn', 'branding-restore-btn']) {
    Object.assign(el(id), {
      disabled: isBusy || !isStored,
      title: isStored ? '' : REASONS.get('metadata_missing'),
    });
  }
}
