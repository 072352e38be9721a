import { el, make } from '../page/elements.ts';
import { qelModalAccessibility } from '../page/modal-accessibility.ts';

const SCREEN_NAMES = ['login', 'setup', 'codes', 'recovery', 'changepw', 'dbunlock'] as const;
export type ScreenName = (typeof SCREEN_NAMES)[number];

/** The field that gets the focus. The codes screen has none, so the screen itself is focused and read out. */
const FIRST_FIELDS: Readonly<Record<ScreenName, string>> = {
  login: 'auth-login-user',
  setup: 'auth-setup-user',
  codes: 'auth-screen-codes',
  recovery: 'auth-rec-user',
  changepw: 'auth-cpw-new',
  dbunlock: 'auth-dbunlock-pass',
};

const FADE_MS = 420;
/** After this delay the status line reports that the start is still running. */
const STARTUP_SLOW_MS = 5000;

/** The busy button and its idle label. */
let running: { readonly button: HTMLButtonElement; readonly contents: readonly Node[] } | null = null;
let leaving: ReturnType<typeof setTimeout> | undefined;
let slowness: ReturnType<typeof setTimeout> | undefined;

/** Shows this screen over the page. Work started by another screen may finish, but shows no result. */
export function showScreen(name: ScreenName): void {
  clearTimeout(leaving);
  const overlay = el('auth-overlay');
  // Someone may type before the page is ready. A new focus would lose text, or show the rest of a password.
  const isInUse = el(`auth-screen-${name}`).contains(document.activeElement);
  overlay.classList.remove('is-leaving');
  overlay.inert = false;
  for (const one of SCREEN_NAMES) el(`auth-screen-${one}`).hidden = one !== name;
  // What is typed to sign in is no unsaved entry.
  qelModalAccessibility.open(overlay, { staysOpen: () => true, isEdited: () => false });
  clearBanners();
  endAction();
  if (!isInUse) focusField(FIRST_FIELDS[name]);
}

/** The page beneath can be used at once, while the overlay still fades. */
export function hideOverlay(): void {
  const overlay = el('auth-overlay');
  qelModalAccessibility.close(overlay, { restoreFocus: false });
  overlay.classList.add('is-leaving');
  overlay.inert = true;
  overlay.hidden = false;
  clearTimeout(leaving);
  leaving = setTimeout(() => {
    overlay.hidden = true;
  }, FADE_MS);
}

/** Focuses the field and selects its text, so that typing replaces it. */
export function focusField(id: string): void {
  const field = el(id);
  field.focus();
  if (field instanceof HTMLInputElement) field.select();
}

/** Shows the error and focuses the field that needs correcting. */
export function showError(message: string, fieldId?: string): void {
  showBanner('auth-error', message);
  if (fieldId) focusField(fieldId);
}

export const showSuccess = (message: string): void => showBanner('auth-success', message);

function showBanner(id: 'auth-error' | 'auth-success', message: string): void {
  clearBanners();
  const banner = el(id);
  banner.textContent = message;
  banner.hidden = false;
}

const banners = (): readonly HTMLElement[] => [el('auth-error'), el('auth-success')];

function clearBanners(): void {
  for (const banner of banners()) {
    banner.hidden = true;
    banner.classList.remove('is-spent');
  }
}

export interface ScreenAction {
  /** The button's label while it is busy. */
  readonly label: string;
  readonly work: () => Promise<void> | void;
  /** Shown when the work throws. */
  readonly failure: string;
}

/** Runs a button's action. Further presses are ignored until it has finished. */
export async function runAction(
  button: HTMLButtonElement,
  { label, work, failure }: ScreenAction,
): Promise<void> {
  if (running) return;
  const action = { button, contents: [...button.childNodes] };
  running = action;
  button.disabled = true;
  button.ariaBusy = 'true';
  button.replaceChildren(make('span', { class: 'spinner' }), label);
  // Hide the last message but keep its space, so that the screen doesn't jump twice.
  for (const banner of banners()) banner.classList.add('is-spent');
  setStartupPhase(''); // The button's label is enough at first; the status line appears only if the work is slow.
  try {
    await work();
  } catch (error) {
    console.error(`${button.id} failed.`, error);
    if (running === action) showError(failure);
  }
  if (running !== action) return;
  endAction();
  for (const banner of banners()) banner.hidden ||= banner.classList.contains('is-spent');
  if (document.activeElement === document.body) button.focus();
}

function endAction(): void {
  clearStartupPhase();
  if (!running) return;
  const { button, contents } = running;
  running = null;
  button.replaceChildren(...contents);
  button.disabled = false;
  button.ariaBusy = null;
}

/** Tells what the user waits for, below the screen. */
export function setStartupPhase(phase: string): void {
  clearStartupPhase();
  const line = startupStatus();
  const [text, detail] = line.children as unknown as [HTMLElement, HTMLElement];
  text.textContent = phase;
  detail.hidden = true;
  line.hidden = phase === '';
  slowness = setTimeout(() => {
    line.hidden = detail.hidden = false;
  }, STARTUP_SLOW_MS);
}

function clearStartupPhase(): void {
  clearTimeout(slowness);
  startupStatus().hidden = true;
}

const startupStatus = () => el('auth-startup-status');
