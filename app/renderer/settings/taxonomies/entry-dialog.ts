/*
 * Builds the dialog that adds or edits one entry of a settings list, and saves it. The controls
 * are made once and shared by the dialog body, the reading of the entry and the report of a
 * conflict. Saving reads the fields, looks for records that bear the code of a deleted entry, asks
 * before such a code is used again, and only then changes the stored list. A refusal at any of
 * these steps leaves the dialog open with what was typed.
 */
import type { CodeUse } from '../../../src/shared/settings/case-usage.ts';
import { countOf } from '../../../src/shared/text.ts';
import { formatActionError } from '../../page/action-error.ts';
import { changeSetting } from '../../page/change-setting.ts';
import { dropDraft } from '../../page/dialog-drafts.ts';
import { confirmMeanwhile, confirmOnEnter, showNotice } from '../../page/dialogs.ts';
import { make } from '../../page/elements.ts';
import { hideDbModal, showDbModal } from '../../page/shared-dialog.ts';
import { showToast } from '../../page/toasts.ts';
import { type Conflict, entriesOf, MAX_CODE_LENGTH, saveEntry } from './list-changes.ts';
import { CASE_TYPES, type Entry, type Field, type Taxonomy } from './taxonomy-table.ts';

/** Which codes records bear, and the stored settings. */
type ReadCodes = () => Promise<readonly [readonly CodeUse[], Readonly<Record<string, unknown>>]>;
type Control = HTMLInputElement | HTMLSelectElement;

/**
 * Adds an entry, or edits the given one. Resolves when the dialog has closed. Records keep the code of a deleted entry,
 * and would show the name of a new one with that code: `readCodesInUse` tells which ones.
 */
export function openEntryDialog(
  taxonomy: Taxonomy,
  { edited, readCodesInUse }: { readonly edited?: Entry; readonly readCodesInUse?: ReadCodes },
): Promise<void> {
  const controls = new Map(taxonomy.fields.map((field) => [field.part, controlFor(field, edited)]));
  const noun = taxonomy.noun.toLowerCase();
  // Names the draft of this dialog: the same text is passed to `showDbModal` and to `dropDraft`,
  // so the two must agree. An entry without a code is named by its name.
  const about = `${noun} ${edited?.code || edited?.name || 'to add'}`;
  // Saving waits several times, and the dialog can close meanwhile. Without this flag,
  // `hideDbModal` could then close another use of the shared dialog.
  let isOpen = true;

  /** Returns null after moving the focus to the first required field that is empty. */
  function readEntry(): Entry | null {
    // A part for which the taxonomy has no field reads as an empty string.
    const textOf = (part: keyof Entry) => controls.get(part)?.value.trim() ?? '';
    for (const [part, control] of controls) {
      // `detail` may stay empty. A disabled code is skipped because the user couldn't fill it in:
      // an old entry without a code can still be renamed.
      if (part === 'detail' || control.disabled || textOf(part)) continue;
      control.focus();
      return null;
    }
    // An existing code is kept exactly as stored, since entries are found again by an exact match
    // of the code. A new one is put in capitals: "hq" becomes "HQ".
    return {
      name: textOf('name'),
      code: edited?.code ?? textOf('code').toUpperCase(),
      detail: textOf('detail'),
    };
  }

  async function save(): Promise<void> {
    const entry = readEntry();
    if (!entry) return;
    const borne = await findBorneCodes();
    const inUse = borne?.find(({ code }) => code === entry.code);
    // Null means that the codes couldn't be read. Saving stops then, as a code still borne by
    // records would go unnoticed.
    if (!borne || (inUse && !(await mayReuse(inUse, entry)))) return;
    // Duplicates are looked for in the list that the callback receives, not in the one on the
    // page, so a change by somebody else counts. For a conflict the callback returns undefined,
    // and nothing is stored.
    const isStored = await changeSetting(taxonomy.key, `Saving the ${noun}`, (stored) => {
      const outcome = saveEntry(
        taxonomy,
        stored,
        entry,
        edited,
        borne.map(({ code }) => code),
      );
      return typeof outcome === 'string' ? tellConflict(outcome) : outcome;
    });
    if (!isStored) return;
    // The draft goes even if the dialog has been closed by now, because its content is stored.
    // After a failed save it stays.
    dropDraft(about);
    if (isOpen) hideDbModal('confirmed');
    if (taxonomy === CASE_TYPES) showToast(edited ? 'Case type updated.' : 'Case type added.', 'success');
  }

  /** The codes that records bear and the list lacks. Returns null after telling that they couldn't be read. */
  async function findBorneCodes(): Promise<readonly CodeUse[] | null> {
    // Without `readCodesInUse`, as when a row is edited, there is nothing to compare: the entry
    // keeps the code it has.
    if (!readCodesInUse || taxonomy === CASE_TYPES) return [];
    try {
      const [uses, { [taxonomy.key]: stored }] = await readCodesInUse();
      // Listed codes are put in capitals before comparing. With "high" in the list, records
      // bearing "HIGH" belong to a living entry and are left out; records bearing "OLD" with no
      // such entry are returned.
      const listed = new Set(entriesOf(taxonomy, stored).map(({ code }) => code.toUpperCase()));
      return uses.filter(({ list, code }) => list === taxonomy.key && !listed.has(code));
    } catch (error) {
      console.error('The codes in use could not be read.', error);
      showToast(formatActionError(`Saving the ${noun}`, error), 'error', 7000);
      return null;
    }
  }

  const mayReuse = ({ code, cases, files }: CodeUse, { name }: Entry): Promise<boolean> =>
    confirmMeanwhile(
      `Use the code ${code} again?`,
      `${countOf(cases, 'case')} and ${countOf(files, 'file')} bear it from an earlier ${noun}, and will show the name “${name}”. Confirm only if this is the same ${noun}.`,
    );

  function tellConflict(conflict: Conflict): undefined {
    if (conflict === 'gone') {
      showToast(
        `Another administrator has changed or deleted this ${noun}. Nothing was saved.`,
        'warning',
        7000,
      );
    } else if (taxonomy === CASE_TYPES) {
      showToast('That case type already exists.', 'warning');
      controls.get('name')?.focus();
    } else {
      // The notice isn't awaited, so the callback can return before the user dismisses it.
      void showNotice('Duplicate code', `That ${noun} code already exists.`);
    }
  }

  // Resolves on hiding, whether the entry was saved or the dialog cancelled, so a caller can put
  // the focus back in both cases. It doesn't tell which of the two happened.
  return new Promise((resolve) => {
    showDbModal({
      title: `${edited ? 'Edit' : 'Add'} ${taxonomy.noun}`,
      about,
      body: taxonomy.fields.map(({ part, label }) =>
        make('div', { class: 'field' }, make('label', { for: idOf(part) }, label), controls.get(part) ?? ''),
      ),
      confirmLabel: edited ? 'Save' : taxonomy.addLabel,
      onConfirm: save,
      onHidden() {
        isOpen = false;
        resolve();
      },
    });
    if (edited) controls.get('name')?.focus();
  });
}

const idOf = (part: keyof Entry): string => `taxonomy-${part}`;

function controlFor({ part, placeholder, choices }: Field, edited?: Entry): Control {
  const value = edited?.[part] ?? '';
  if (choices) {
    // If no choice equals the value, as with a new entry and no empty choice, the browser selects
    // the first option, and that is what gets saved.
    const options = Object.entries(choices).map(([choice, label]) =>
      make('option', { value: choice, selected: choice === value }, label),
    );
    return make('select', { id: idOf(part) }, ...options);
  }
  const input = make('input', { type: 'text', id: idOf(part), value, placeholder, autocomplete: 'off' });
  if (part === 'code') {
    // Cases and files store the code, so it can't change once the entry exists.
    Object.assign(input, {
      className: 'stt-code-input',
      maxLength: MAX_CODE_LENGTH,
      disabled: Boolean(edited),
    });
  }
  confirmOnEnter(input);
  return input;
}
