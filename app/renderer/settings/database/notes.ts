import { make } from '../../page/elements.ts';

/** Sentences under each other in a dialog, some of them with long paths. */
export const drawNotes = (lines: readonly string[]): HTMLElement =>
  make('ul', { class: 'db-notes' }, ...lines.map((line) => make('li', {}, line)));
