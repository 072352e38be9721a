import { QelNoteTemplateScaffold } from '../../src/shared/note-templates.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { keepFocus } from '../page/keep-focus.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseLeft } from '../page/open-case.ts';
import { settleEdits } from '../page/pending-edits.ts';
import { assertCaseEditable } from './case-changes.ts';
import { isCaretIn } from './notes-toolbar.ts';

/** True while the conclusion's editor is shown for writing, even if it is still empty. */
let isWriting = false;

/** Shows warnings until the case has the conclusion that closing requires. */
export const qelConclusionUi = Object.freeze({
  init({ switchView }: Pick<PageContext, 'switchView'>): void {
    onMarkup('data-qel-action', {
      'start-conclusion': startConclusion,
      async 'preview-conclusion'(button) {
        if (await settleEdits()) switchView('export-preview');
        else keepFocus(button);
      },
    });
    onMarkup('data-qel-keydown', { conclusion: breakLine });
    onCaseLeft(() => {
      isWriting = false;
    });
  },
});

/** Draws the warnings and the empty state. The editor stays visible if the user empties it while writing. */
export function renderConclusionValidationState(conclusion: string, { editing = isWriting } = {}): void {
  isWriting = editing;
  const isWritten = QelNoteTemplateScaffold.hasSubstantiveConclusion(conclusion);
  for (const id of WARNINGS) el(id).hidden = isWritten;
  el('conclusion-empty').hidden = isWritten || isWriting;
  for (const id of EDITOR_PARTS) el(id).hidden = !isWritten && !isWriting;

  const editor = el('conclusion-textarea');
  editor.ariaInvalid = String(!isWritten);
  if (isWritten) editor.removeAttribute('aria-describedby');
  else editor.setAttribute('aria-describedby', 'conclusion-warn conclusion-block-banner');
  const close = el('conclusion-close-btn');
  close.ariaDisabled = String(!isWritten);
  close.title = isWritten ? 'Close this case' : 'Write a conclusion before closing this case';
}

const WARNINGS = [
  'ntab-conclusion-warn',
  'ctab-conclusion-warn',
  'conclusion-warn',
  'conclusion-block-banner',
];
const EDITOR_PARTS = ['conclusion-toolbar', 'conclusion-textarea', 'conclusion-footer'];

function startConclusion(): void {
  if (!assertCaseEditable()) return;
  renderConclusionValidationState('', { editing: true });
  const editor = el('conclusion-textarea');
  editor.focus();
  getSelection()?.selectAllChildren(editor);
  getSelection()?.collapseToEnd();
}

/** Enter inserts a line break instead of a paragraph, except in lists and headings. */
function breakLine(_editor: HTMLElement, event: KeyboardEvent): void {
  const { key, ctrlKey, metaKey, altKey, isComposing } = event;
  if (key !== 'Enter' || ctrlKey || metaKey || altKey || isComposing || isCaretIn('li, h1, h2, h3')) return;
  event.preventDefault();
  event.stopPropagation();
  document.execCommand('insertLineBreak');
}
