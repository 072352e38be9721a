/*
 * Opens a popover with the templates of one pane and writes the chosen one into that pane's
 * editor. Opening records the button, editor, case and caret in `pending` before the focus moves
 * into the menu; choosing a row reads them back, closes the menu, loads the case facts if they are
 * wanted, and inserts the result with editing commands. `pending` also tells whether the menu is
 * open, and the `beforetoggle` listener clears it whichever way the popover closes. `init` has to
 * run first, since it sets `context` and connects the handlers.
 */
import { caseNotFound } from '../../src/shared/errors.ts';
import type { PageContext } from '../page/context.ts';
import { el, make, outlineIcon } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseLeft } from '../page/open-case.ts';
import { beforeSwitchView } from '../page/switch-view.ts';
import { assertCaseEditable } from './case-changes.ts';
import { collectCaseSnapshot } from './case-snapshot.ts';
import { BLOCKS } from './note-html.ts';
import { buildTemplateHtml, type TemplateFacts, unmarkTypedPrompt } from './note-scaffold.ts';
import { type NotePane, type NoteTemplate, TEMPLATE_CATALOGUE } from './note-template-catalogue.ts';

/**
 * The ids are looked up anew each time the menu opens, because an editor element can be replaced
 * while the page lives on.
 */
const EDITOR_IDS: Readonly<Record<NotePane, string>> = {
  intake: 'intake-editor',
  investigation: 'investigation-editor',
  conclusion: 'conclusion-textarea',
  statement: 'statement-editor',
};
/**
 * The least distance in pixels that `positionMenu` keeps from the left and top edges, and from the
 * right edge where the width allows.
 */
const WINDOW_MARGIN = 12;

/** Where the chosen template will go. */
interface Insertion {
  readonly trigger: HTMLElement;
  readonly pane: NotePane;
  readonly editor: HTMLElement;
  readonly caseId: number;
  /**
   * Undefined if the page had no selection. It may also lie outside the editor, which
   * `insertBlocks` checks before using it.
   */
  readonly caret: Range | undefined;
}

let context: Pick<PageContext, 'api' | 'state' | 'showToast'>;
/** Set while the menu is open. */
let pending: Insertion | undefined;

const menu = () => el('notes-template-menu');
const prefill = () => el<HTMLInputElement>('notes-template-prefill');

/** The menu behind the Template button of the notes and of a statement. */
export const qelNotesTemplateUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', { 'notes-template': open, 'insert-note-template': insert });
    menu().addEventListener('keydown', handleMenuKeydown);
    // `hidePopover` fires this event before it returns, so `pending` is already empty when `close`
    // goes on. Code that still needs its members must copy them first.
    menu().addEventListener('beforetoggle', ({ newState }) => {
      if (newState !== 'closed' || !pending) return;
      pending.trigger.ariaExpanded = 'false';
      pending = undefined;
    });
    // The menu is placed once, in window pixels, and would stand apart from its button after a
    // resize or a scroll.
    addEventListener('resize', () => close());
    // Scroll events of elements don't bubble, so the listener has to capture. Scrolling the menu
    // itself leaves it open.
    document.addEventListener('scroll', ({ target }) => target === menu() || close(), true);
    beforeSwitchView(() => close());
    onCaseLeft(close);
    // A paste is only seen before it happens; the span that typed text joins is only known afterwards.
    for (const type of ['beforeinput', 'input']) document.addEventListener(type, unmarkTypedPrompt, true);
  },
});

function open(trigger: HTMLElement, event: MouseEvent): void {
  event.preventDefault(); // `popovertarget` only keeps a press on the button from dismissing the menu.
  // Must be read before `close`, which empties `pending`. A press on another pane's button closes
  // the menu and opens it again there.
  const isSecondClick = pending?.trigger === trigger;
  close({ restoreFocus: isSecondClick });
  if (isSecondClick) return;
  pending = capture(trigger);
  if (!pending) return;
  renderMenu(pending.pane);
  menu().showPopover();
  trigger.ariaExpanded = 'true';
  // Only a shown popover has a size to measure, so this has to follow `showPopover`.
  positionMenu(trigger);
  // Without `preventScroll` the focus could scroll the page, and the scroll listener would close
  // the menu again.
  menu().querySelector('button')?.focus({ preventScroll: true });
}

function close({ restoreFocus = false } = {}): void {
  if (!pending) return;
  const { trigger } = pending;
  menu().hidePopover();
  if (restoreFocus) trigger.focus({ preventScroll: true });
}

function capture(trigger: HTMLElement): Insertion | undefined {
  const caseId = context.state.activeCaseId;
  if (caseId === null || !assertCaseEditable()) return undefined;
  const pane = trigger.dataset.notesPane as NotePane;
  const selection = getSelection();
  // `getRangeAt` throws when there is no range. The copy keeps the user's selection as it is when
  // the next line collapses it to its end, so a template goes behind selected text and doesn't
  // replace it.
  const caret = selection?.rangeCount ? selection.getRangeAt(0).cloneRange() : undefined;
  caret?.collapse(false);
  return { trigger, pane, editor: el(EDITOR_IDS[pane]), caseId, caret };
}

function renderMenu(pane: NotePane): void {
  el('notes-template-menu-title').textContent = `${pane.charAt(0).toUpperCase()}${pane.slice(1)} templates`;
  // A group's heading is added where the group differs from that of the template before. The
  // statement pane gives five rows: `Own account`, two templates, `Interview`, one template. The
  // conclusion pane has no groups and gives three.
  const rows = TEMPLATE_CATALOGUE[pane].flatMap((template, index, all) =>
    template.group && template.group !== all[index - 1]?.group
      ? [make('div', { class: 'notes-template-group section-label' }, template.group), menuItem(template)]
      : [menuItem(template)],
  );
  el('notes-template-list').replaceChildren(...rows);
  el('notes-template-case').hidden = pane === 'statement';
  el('notes-template-witness').hidden = pane !== 'statement';
}

const menuItem = ({ id, title, description }: NoteTemplate): HTMLElement =>
  make(
    'button',
    {
      type: 'button',
      class: 'menu-item',
      role: 'menuitem',
      'data-qel-action': 'insert-note-template',
      'data-notes-template-id': id,
    },
    outlineIcon('file-lines'),
    make('span', {}, make('b', {}, title), make('small', {}, description)),
  );

/** Right-aligned below the button, or above it where there is no room below. */
function positionMenu(trigger: HTMLElement): void {
  const { right, top, bottom } = trigger.getBoundingClientRect();
  const { offsetWidth: width, offsetHeight: height, style } = menu();
  const place = (pixels: number) => `${Math.round(Math.max(WINDOW_MARGIN, pixels))}px`;
  // With a window 1200 wide, a button ending at 1195 and a menu 320 wide, the left edge is 1188 −
  // 320 = 868.
  style.left = place(Math.min(right, innerWidth - WINDOW_MARGIN) - width);
  // With a window 800 high, a button from 470 to 500 and a menu 300 high, 500 + 300 + 8 exceeds
  // 800, so the menu goes above, at 470 − 300 − 6 = 164.
  style.top = place(bottom + height + 8 <= innerHeight ? bottom + 6 : top - height - 6);
}

function handleMenuKeydown(event: KeyboardEvent): void {
  const items = [...menu().querySelectorAll<HTMLElement>('button, input')];
  const index = items.indexOf(event.target as HTMLElement);
  // -1 stands for the last item, as `at` counts from the end. ArrowUp on the first item gives 0 −
  // 1 and so wraps round; ArrowDown wraps by the remainder. If the focus is on none of the items,
  // `index` is -1, and the two keys go to the last and the first.
  const next = { ArrowDown: (index + 1) % items.length, ArrowUp: Math.max(index, 0) - 1, Home: 0, End: -1 }[
    event.key
  ];
  // Compared with undefined because 0 is a valid place.
  if (next !== undefined) items.at(next)?.focus();
  else if (event.key === 'Escape') close({ restoreFocus: true });
  else if (event.key === 'Enter' && event.target === prefill()) prefill().click();
  else return;
  event.preventDefault();
  event.stopPropagation();
}

async function insert(item: HTMLElement): Promise<void> {
  const { showToast } = context;
  if (!pending) return;
  const { pane, editor, caseId, caret } = pending;
  close(); // At once, so that a double click inserts one template.
  if (!assertCaseEditable()) return;
  // Searched in the captured pane alone, since ids repeat between panes.
  const template = TEMPLATE_CATALOGUE[pane].find(({ id }) => id === item.dataset.notesTemplateId);
  if (!template) return showToast('The selected note template is not available for this section.', 'error');
  let facts: TemplateFacts | undefined;
  try {
    if (prefill().checked) facts = await collectFacts(pane, caseId);
  } catch (error) {
    console.error('The case details could not be loaded.', error);
    return showToast(
      'Current case details could not be loaded. The note template was not inserted.',
      'error',
    );
  }
  // Every case and every statement gets editors of its own.
  if (!editor.isConnected)
    return showToast('The active case changed. The note template was not inserted.', 'warning');
  // Without facts the builder falls back to an empty witness, which adds no opening lines.
  if (!insertBlocks(editor, caret, buildTemplateHtml(template, facts))) {
    showToast('The note template could not be inserted.', 'error');
  }
}

async function collectFacts(pane: NotePane, caseId: number): Promise<TemplateFacts> {
  // Needs no request: the name comes from the statement's own form, and an empty one adds no line.
  if (pane === 'statement') return { witness: el<HTMLInputElement>('statement-provider').value.trim() };
  const bundle = await context.api.caseGetBundle(caseId);
  if (!bundle) throw caseNotFound();
  return { snapshot: collectCaseSnapshot(bundle, context.state.settings) };
}

/** Uses editing commands, which can be undone and emit the `input` that saves the editor. */
function insertBlocks(editor: HTMLElement, caret: Range | undefined, html: string): boolean {
  const selection = getSelection();
  editor.focus({ preventScroll: true });
  if (!selection || document.activeElement !== editor) return false;
  // The focus may have moved the caret, so the captured one is put back. Without one in this
  // editor, the template goes to the end.
  if (caret && editor.contains(caret.endContainer)) selection.collapse(caret.endContainer, caret.endOffset);
  else {
    selection.selectAllChildren(editor);
    selection.collapseToEnd();
  }
  // On a line with text, the browser would merge the first heading into that line.
  const node = selection.anchorNode;
  const line = (node instanceof Element ? node : node?.parentElement)?.closest(BLOCKS);
  if (line?.textContent) document.execCommand('insertParagraph');
  return document.execCommand('insertHTML', false, html);
}
