import { channels } from '../../src/shared/channels/index.ts';
import { assertCaseEditable, withCase } from '../cases/case-changes.ts';
import { formatActionError } from './action-error.ts';
import { createAutosave } from './autosave.ts';
import type { PageContext } from './context.ts';
import { el, icon, make } from './elements.ts';
import { onMarkup } from './markup.ts';
import { loadActiveCaseBundle, onCaseLeft, redrawCase, storeInCase } from './open-case.ts';

const SAVED_SHOWS_MS = 2000;

let context: Pick<PageContext, 'api' | 'showToast'>;
let hideTimer: ReturnType<typeof setTimeout> | undefined;

const autosave = createAutosave<readonly string[]>({
  pauseMs: 450,
  async save(caseId, tags) {
    await storeInCase(caseId, context.api.caseTagsSet(caseId, tags), withCase({ tags }));
    if (caseId === shownCase()) showRefSaved();
    loadActiveCaseBundle().catch(redrawCase); // The host has put repeated tags together.
  },
  onFailed: (error) => context.showToast(formatActionError('Saving tags', error), 'error'),
});

/** The free tags of the open case. The host keeps one of each name. */
export const qelTagChipsUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'focus-tag-input': () => el('tag-input').focus(),
      'remove-tag': (button) => {
        button.closest('.tag-chip')?.remove();
        el('tag-input').focus();
        saveTags();
      },
    });
    onMarkup('data-qel-keydown', { 'tag-input': handleTagKey });
    onCaseLeft(() => {
      el<HTMLInputElement>('tag-input').value = ''; // What is half typed there was meant for that case.
    });
  },
  /** Shows the case's tags, or what the user has made of them and the host not yet stored. */
  draw(caseId: number, tags: readonly string[]): void {
    el('tags-field').dataset.caseId = String(caseId);
    const wanted = autosave.draftOf(caseId) ?? tags;
    if (JSON.stringify(shownTags()) === JSON.stringify(wanted)) return; // Or the user would lose their place among them.
    for (const chip of tagChips()) chip.remove();
    for (const tag of wanted) addTag(tag);
  },
  /** Sends at once what still waits for a pause; answers whether everything is stored. */
  flush: autosave.flush,
});

/** Adds a chip after the others. */
function addTag(label: string): void {
  const remove = make(
    'button',
    {
      type: 'button',
      class: 'tag-remove',
      'aria-label': `Remove ${label}`,
      'data-qel-action': 'remove-tag',
      'data-qel-min-role': channels.caseTagsSet.access,
      'data-qel-channel': channels.caseTagsSet.name,
    },
    icon('xmark'),
  );
  el('tag-input').before(make('span', { class: 'tag-chip' }, label, remove));
}

/** Says for a moment that the host has stored the case's tags or references. */
export function showRefSaved(): void {
  const sign = el('refs-saved');
  sign.hidden = false;
  clearTimeout(hideTimer);
  hideTimer = setTimeout(() => {
    sign.hidden = true;
  }, SAVED_SHOWS_MS);
}

function handleTagKey(input: HTMLInputElement, event: KeyboardEvent): void {
  const label = input.value.trim();
  if ((event.key === 'Enter' || event.key === ',') && label) {
    event.preventDefault();
    addTag(label);
    input.value = '';
    saveTags();
  } else if (event.key === 'Backspace' && !input.value) {
    const last = tagChips().at(-1);
    last?.remove();
    if (last) saveTags();
  }
}

const shownCase = (): number => Number(el('tags-field').dataset.caseId);
const tagChips = (): readonly Element[] => [...el('tags-field').querySelectorAll('.tag-chip')];

const shownTags = (): readonly string[] => tagChips().map((chip) => chip.textContent ?? '');

function saveTags(): void {
  if (assertCaseEditable()) autosave.queue(shownCase(), shownTags());
  else redrawCase();
}
