import { QelNoteTemplateScaffold } from '../../src/shared/note-templates.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseLeft } from '../page/open-case.ts';
import { settleEdits } from '../page/pending-edits.ts';
import { assertCaseEditable } from './case-changes.ts';
import { isCaretIn } from './notes-toolbar.ts';

/** The user writes it now, though there may be nothing in it yet. */
let isWriting = false;

/** A case can't be closed without a conclusion: the page says so until there is one. */
export const qelConclusionUi = Object.freeze({
  init({ switchView }: Pick<PageContext, 'switchView'>): void {
    onMarkup('data-qel-action', {
      'start-conclusion': startConclusion,
      async 'preview-conclusion'() {
        if (await settleEdits()) switchView('export-preview');
      },
    });
    onMarkup('data-qel-keydown', { conclusion: breakLine });
    onCaseLeft(() => {
      isWriting = false;
    });
  },
});

/** Draws what depends on the conclusion. Who empties one to write another keeps its editor. */
export function renderConclusionValidationState(conclusion: string, { editing = isWriting } = {}): void {
  isWriting = editing;
  const isThere = QelNoteTemplateScaffold.hasSubstantiveConclusion(conclusion);
  for (const id of WARNINGS) el(id).hidden = isThere;
  el('conclusion-empty').hidden = isThere || isWriting;
  for (const id of EDITOR_PARTS) el(id).hidden = !isThere && !isWriting;

  const editor = el('conclusion-textarea');
  editor.ariaInvalid = String(!isThere);
  if (isThere) editor.removeAttribute('aria-describedby');
  else editor.setAttribute('aria-describedby', 'conclusion-warn conclusion-block-banner');
  const close = el('conclusion-close-btn');
  close.ariaDisabled = String(!isThere);
  close.title = isThere ? 'Close this case' : 'Write a conclusion before closing this case';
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

/** A conclusion is one text with line breaks. Lists and headings go on as everywhere. */
function breakLine(_editor: HTMLElement, event: KeyboardEvent): void {
  const { key, ctrlKey, metaKey, altKey, isComposing } = event;
  if (key !== 'Enter' || ctrlKey || metaKey || altKey || isComposing || isCaretIn('li, h1, h2, h3')) return;
  event.preventDefault();
  event.stopPropagation();
  document.execCommand('insertLineBreak');
}
