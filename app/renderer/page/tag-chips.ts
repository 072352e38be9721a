/*
 * Lets the user edit the tags of the open case as chips around one text input. An edit changes the
 * chips on screen first, then joins a draft in the autosave, which sends the draft to the host
 * after a pause and stores the returned tags in the case. Drawing lays the pending draft over the
 * stored tags, so a redraw doesn't undo an edit that is still waiting. The case id on the tags
 * field ties the chips to their draft.
 */
import { applyListChange, type ListChange } from '../../src/shared/cases/list-change.ts';
import { channels } from '../../src/shared/channels/index.ts';
import { assertCaseEditable, withCase } from '../cases/case-changes.ts';
import { formatActionError } from './action-error.ts';
import { createAutosave } from './autosave.ts';
import type { PageContext } from './context.ts';
import { el, icon, make } from './elements.ts';
import { onMarkup } from './markup.ts';
import { redrawCase, refreshCase, storeInCase } from './open-case.ts';
import { saveOrOfferToDiscard } from './refused-edits.ts';

const SAVED_SHOWS_MS = 2000;

/**
 * Set by `init`, which must run before a tag changes: saving and its error message both read it.
 */
let context: Pick<PageContext, 'api' | 'showToast'>;
let hideTimer: ReturnType<typeof setTimeout> | undefined;

/** Pending tag changes: true for added, false for removed. */
type Changes = ReadonlyMap<string, boolean>;

const autosave = createAutosave<Changes>({
  what: 'tags',
  pauseMs: 450,
  async save(caseId, changes) {
    await storeInCase(caseId, context.api.caseTagsSet(caseId, asListChange(changes)), (bundle, { tags }) =>
      withCase({ tags })(bundle),
    );
    // Another case may have been opened during the save; the sign belongs to the one on screen.
    if (caseId === shownCase()) showRefSaved();
    refreshCase();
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
        // The pressed button sits inside the chip, so the focus moves to the input before the chip
        // goes.
        el('tag-input').focus();
        removeTag(button.closest('.tag-chip'));
      },
    });
    onMarkup('data-qel-keydown', { 'tag-input': handleTagKey });
    onMarkup('data-qel-blur', { 'add-tag': takeTag });
  },
  /** Shows the case's tags with the user's pending changes. */
  draw(caseId: number, tags: readonly string[]): void {
    // Set before the early return below: two cases may have equal tags, and the next edit must go
    // to the new case.
    el('tags-field').dataset.caseId = String(caseId);
    const wanted = applyListChange(tags, asListChange(autosave.draftOf(caseId) ?? new Map()));
    // The whole text of a chip counts as its tag, so the remove button has its name in
    // `aria-label`.
    const shown = tagChips().map(({ textContent }) => textContent);
    if (JSON.stringify(shown) === JSON.stringify(wanted)) return; // A needless redraw would lose the focus.
    for (const chip of tagChips()) chip.remove();
    for (const tag of wanted) addTag(tag);
  },
  /** Saves pending changes now; returns whether everything is stored. */
  flush: () => saveOrOfferToDiscard(autosave),
});

/**
 * Splits the draft by its flags: `a` false and `c` true give add [c], remove [a].
 */
function asListChange(changes: Changes): ListChange {
  const tags = [...changes.keys()];
  return { add: tags.filter((tag) => changes.get(tag)), remove: tags.filter((tag) => !changes.get(tag)) };
}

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

/** Briefly confirms that the case's tags or references were saved. */
export function showRefSaved(): void {
  const sign = el('refs-saved');
  sign.hidden = false;
  clearTimeout(hideTimer);
  hideTimer = setTimeout(() => {
    sign.hidden = true;
  }, SAVED_SHOWS_MS);
}

function handleTagKey(input: HTMLInputElement, event: KeyboardEvent): void {
  // With a blank input both keys keep their usual effect.
  if ((event.key === 'Enter' || event.key === ',') && input.value.trim()) {
    event.preventDefault();
    takeTag(input);
  } else if (event.key === 'Backspace' && !input.value) {
    removeTag(tagChips().at(-1));
  }
}

function takeTag(input: HTMLInputElement): void {
  const label = input.value.trim();
  if (!label) return;
  // Emptied at once, so that a blur following Enter finds nothing to add again.
  input.value = '';
  addTag(label);
  saveTag(label, true);
}

function removeTag(chip: Element | null | undefined): void {
  if (!chip) return;
  chip.remove();
  saveTag(chip.textContent ?? '', false);
}

const shownCase = (): number => Number(el('tags-field').dataset.caseId);
const tagChips = (): readonly Element[] => [...el('tags-field').querySelectorAll('.tag-chip')];

/**
 * The last choice for a tag wins: added and then removed, it stays in the draft once, as false.
 * The chip has already changed by now, hence the redraw if the case can't be edited.
 */
function saveTag(tag: string, isWanted: boolean): void {
  const caseId = shownCase();
  if (assertCaseEditable())
    autosave.queue(caseId, new Map([...(autosave.draftOf(caseId) ?? []), [tag, isWanted]]));
  else redrawCase();
}
