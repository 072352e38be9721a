import type { ReconSourcePatch } from '../../../src/shared/recon/recon-answers.ts';
import type { ReconSource } from '../../../src/shared/recon/recon-records.ts';
import type { PageContext } from '../../page/context.ts';
import { make } from '../../page/elements.ts';
import { hostMessageOf } from '../../page/host-message.ts';
import { isBeingChosen } from '../../page/keyboard-choices.ts';
import { placeChildren } from '../../page/windowed-list.ts';
import { categoryDot } from '../categories.ts';
import { drawRecon, recon } from '../state.ts';
import { showStatus } from '../status.ts';

let context: Pick<PageContext, 'api'>;

/** What Align Logs and Trim Time have in common: one row of fields for each log. */
export const qelReconSourceRows = Object.freeze({
  init(given: typeof context): void {
    context = given;
  },
});

/** A log's row stays the same element, so that a redraw keeps what is being typed in it. */
export function drawSourceRows(
  list: HTMLElement,
  makeRow: (source: ReconSource) => readonly HTMLElement[],
  fillRow: (row: HTMLElement, source: ReconSource) => void,
): void {
  const drawn = new Map([...list.children].map((row) => [(row as HTMLElement).dataset.sourceId, row]));
  const rows = recon.sources.map((source) => {
    const known = drawn.get(String(source.id)) as HTMLElement | undefined;
    const row = known ?? make('div', { class: 'recon-source-fields', 'data-source-id': source.id });
    if (!known) row.append(nameOf(source), ...makeRow(source));
    fillRow(row, source);
    return row;
  });
  placeChildren(list, rows);
}

/** What is typed only in part has an empty value, and would clear what is stored. */
const UNREADABLE = {
  number: 'Enter a number.',
  time: 'Enter the whole date and time, or clear the field.',
};

const nameOf = ({ category, sourceName }: ReconSource): HTMLElement =>
  make(
    'div',
    { class: 'line' },
    categoryDot(category),
    make('b', { class: 'truncate', title: sourceName }, make('bdi', {}, sourceName)),
  );

export const sourceIdOf = (field: HTMLElement): number =>
  Number(field.closest<HTMLElement>('[data-source-id]')?.dataset.sourceId);

/** Shows a stored value, unless another one is being typed. `data-seen` is the last one that the user saw in the field. */
export function showStored(field: HTMLInputElement, value: string): void {
  field.dataset.stored = value;
  if (field === document.activeElement || isBeingChosen(field)) return;
  field.value = value;
  field.dataset.seen = value;
}

/**
 * Sends the value of a field. If the host refuses it, or the browser can't read it, the user is told, and the field gets
 * its stored value again.
 */
export async function storeField(field: HTMLInputElement, store: () => Promise<unknown>): Promise<void> {
  const sent = field.value;
  try {
    if (field.validity.badInput) throw new Error(UNREADABLE[field.type === 'number' ? 'number' : 'time']);
    const storing = store();
    field.dataset.seen = sent; // What is entered meanwhile follows this value.
    await storing;
  } catch (error) {
    showStatus(hostMessageOf(error), 'error', 7000);
    if (field.value === sent) {
      field.value = field.dataset.stored ?? '';
      field.dataset.seen = field.value;
    }
    drawRecon();
  }
}

export async function changeSource(sourceId: number, patch: ReconSourcePatch): Promise<void> {
  const answer = await context.api.reconSourceUpdate(sourceId, patch);
  if (!answer.ok) throw new Error(answer.reason);
}
