import { confirmDiscard } from '../page/dialogs.ts';
import { el } from '../page/elements.ts';
import { giveBack } from '../page/give-back.ts';
import { onMarkup } from '../page/markup.ts';
import { setPaneState } from '../page/panes.ts';
import { onListUnsaved } from '../page/pending-edits.ts';
import { onOtherUser } from '../page/session.ts';
import { onReconChanged, onReconSessionLeft, onTabShown, recon } from './state.ts';

/** What the drawer beside the timeline shows: one record, or a choice. */
export interface DrawerContent {
  readonly title: string;
  readonly isWide?: true;
  /** Fills the body, also again after a change of the session's records: what is being typed must stay. */
  draw(body: HTMLElement): void;
  /** Names the clip or event that the drawer is about, so that another press on it changes nothing. */
  readonly record?: string;
  /** Set for one record. Once that is gone, returns a sentence that says so, else ''. */
  readonly whyGone?: () => string;
}

type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

let shown: DrawerContent | null = null;
let returnFocus: Element | null = null;
/** The fields that the user has changed, with their labels. */
let typed = new Map<Field, string>();
/** What the user was typing when the page, its reconstruction or the session was left. It opens again with its reconstruction. */
let suspended: {
  readonly content: DrawerContent;
  readonly sessionId: number;
  readonly typed: typeof typed;
} | null = null;

/** The one drawer of Timeline Reconstruction. */
export const qelReconDrawer = Object.freeze({
  init(): void {
    onMarkup('data-qel-action', { 'recon-drawer-close': leaveDrawer, 'recon-drawer-cancel': closeDrawer });
    el('recon-drawer-body').addEventListener('input', ({ target }) => {
      const field = target as Field;
      typed.set(field, field.labels?.[0]?.textContent.trim() ?? '');
    });
    onReconChanged((by) => {
      if (suspended && suspended.sessionId === recon.session?.id) void resumeDrawer(suspended);
      else if (shown?.whyGone?.()) closeGone(shown.whyGone(), by === 'colleague');
      else drawDrawer();
    });
    onListUnsaved(() => (suspended || isDrawerTypedIn()) && 'changes in Timeline Reconstruction');
    onReconSessionLeft(suspendDrawer);
    onTabShown(suspendDrawer);
    onOtherUser(() => {
      suspended = null;
    });
  },
});

function suspendDrawer(): void {
  if (shown && typed.size && recon.session)
    suspended = { content: shown, sessionId: recon.session.id, typed };
  closeDrawer();
}

/** Returns what the user has typed in the drawer, also before the page was left, and closes it. */
export function takeTypedText(): string {
  const fields = suspended?.typed ?? (isDrawerTypedIn() ? typed : []);
  const text = [...fields]
    .filter(([{ type }]) => type !== 'checkbox')
    .map(([{ value }, label]) => `${label}: ${value}`)
    .join('\n');
  suspended = null;
  typed = new Map();
  closeDrawer();
  return text;
}

async function resumeDrawer(before: NonNullable<typeof suspended>): Promise<void> {
  suspended = null;
  if (!(await openDrawer(before.content))) return;
  typed = before.typed;
  const reason = before.content.whyGone?.();
  if (reason) closeGone(reason, true);
}

/** Users know what they have removed themselves, but may have typed something there. */
function closeGone(reason: string, isNews: boolean): void {
  const text = takeTypedText();
  if (text || isNews) void giveBack(reason, text);
}

/** Returns false if the user keeps what is being typed in the drawer. */
export async function openDrawer(content: DrawerContent): Promise<boolean> {
  if (!(await mayLeaveDrawer())) return false;
  const drawer = el('recon-drawer');
  if (!drawer.contains(document.activeElement)) returnFocus = document.activeElement;
  shown = content;
  el('recon-drawer-title').textContent = content.title;
  el('recon-drawer-body').replaceChildren();
  drawer.classList.toggle('is-wide', content.isWide === true);
  setPaneState(drawer, true);
  drawDrawer();
  drawer.focus();
  return true;
}

export const isRecordOpen = (record: string): boolean => shown?.record === record;

/** Returns whether the drawer shows this record already. It then gets the focus, and what is being typed there stays. */
export function returnToDrawer(record: string): boolean {
  if (!isRecordOpen(record)) return false;
  const drawer = el('recon-drawer');
  if (!drawer.contains(document.activeElement)) drawer.focus();
  return true;
}

export function closeDrawer(): void {
  if (!shown) return;
  const drawer = el('recon-drawer');
  const hadFocus = drawer.contains(document.activeElement);
  shown = null;
  setPaneState(drawer, false);
  el('recon-drawer-body').replaceChildren();
  if (!hadFocus) return;
  const canReturn = returnFocus instanceof HTMLElement && returnFocus.checkVisibility();
  (canReturn ? (returnFocus as HTMLElement) : el(`recon-tab-${recon.tab}`)).focus({ preventScroll: true });
}

/** To be checked after an await, before the drawer is drawn or closed for this content. */
export const isInDrawer = (content: DrawerContent): boolean => shown === content;

/** To be called once what was typed is stored. Its user may have left the page meanwhile. */
export function closeStored(content: DrawerContent): void {
  if (suspended?.content === content) suspended = null;
  if (isInDrawer(content)) closeDrawer();
}

/** Asks before what is being typed in the drawer is dropped. */
export async function mayLeaveDrawer(): Promise<boolean> {
  if (isDrawerTypedIn() && !(await confirmDiscard())) return false;
  typed = new Map();
  return true;
}

/** For × and Escape, which are easily pressed by mistake. Cancel drops what was typed at once. */
export async function leaveDrawer(): Promise<void> {
  // What is being saved isn't lost, and the drawer closes once it is stored.
  if (isDrawerTypedIn() && el('recon-drawer').querySelector('.drawer-footer [aria-busy]')) return;
  if (await mayLeaveDrawer()) closeDrawer();
}

/** To be called when a field shows what is stored again: nothing of it would be lost. */
export const forgetTyped = (field: Field): boolean => typed.delete(field);

/** To be asked before the drawer opens by itself, for instance after an import: the text would be lost. */
export const isDrawerTypedIn = (): boolean => shown !== null && typed.size > 0;

export function drawDrawer(): void {
  shown?.draw(el('recon-drawer-body'));
}
