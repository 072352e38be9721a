import { QelNoteTemplateScaffold } from '../../src/shared/note-templates.ts';
import { make } from '../page/elements.ts';
import type { CaseSnapshot } from './case-snapshot.ts';
import { noteIn } from './note-html.ts';
import type { NoteTemplate } from './note-template-catalogue.ts';

const { MARKER_ATTRIBUTE } = QelNoteTemplateScaffold;

const marked = (tag: 'h3' | 'p' | 'li', ...content: readonly (Node | string)[]): HTMLElement =>
  make(tag, {}, make('span', { [MARKER_ATTRIBUTE]: '1' }, ...content));
const answerLine = (): HTMLElement => make('p', {}, make('br'));
const fact = (label: string, value: string): HTMLElement[] =>
  value ? [marked('p', make('strong', {}, `${label}: `), value)] : [];
const listFact = (label: string, values: readonly string[]): HTMLElement[] =>
  values.length ? [marked('p', `${label}:`), make('ul', {}, ...values.map((one) => marked('li', one)))] : [];

const WITNESS_LABEL = 'Statement of';

/** What a template says of its case. A statement is the words of its witness, so it names nobody else. */
export type TemplateFacts = { readonly snapshot: CaseSnapshot } | { readonly witness: string };

/** Returns the template as note HTML. All its text is marked, so that none of it counts as the user's. */
export function buildTemplateHtml(
  { sections }: NoteTemplate,
  facts: TemplateFacts = { witness: '' },
): string {
  const blocks = sections.flatMap(({ heading, prompts }) => [
    marked('h3', heading),
    ...(prompts.length
      ? prompts.flatMap((prompt) => [marked('p', `${prompt}:`), answerLine()])
      : [answerLine()]),
  ]);
  const opening = 'snapshot' in facts ? caseContext(facts.snapshot) : fact(WITNESS_LABEL, facts.witness);
  return noteIn(make('div', {}, ...opening, ...blocks));
}

const caseContext = (snapshot: CaseSnapshot): HTMLElement[] => [
  marked('h3', 'Case Context'),
  marked('p', snapshot.snapshotLabel),
  ...fact('Case', snapshot.caseSummary),
  ...fact('Reported', snapshot.reportedAt),
  ...fact('Incident Start', snapshot.incidentStartAt),
  ...fact('Incident End', snapshot.incidentEndAt),
  ...fact('Primary Location', snapshot.primaryLocation),
  ...listFact('Recorded Places', snapshot.places),
  ...listFact('Assigned Investigators / Reviewer', snapshot.investigators),
  ...listFact('External References', snapshot.references),
  ...listFact('Recorded Persons', snapshot.people),
  ...listFact('Recorded Organizations', snapshot.organizations),
];

/** Keeps a template's first line with the person whose statement it is. A line that the user has changed stays. */
export function renameWitness(editor: HTMLElement, witness: string): void {
  if (!witness) return;
  for (const label of editor.querySelectorAll(`[${MARKER_ATTRIBUTE}] > strong`)) {
    const name = label.nextSibling;
    if (label.textContent.trim() === `${WITNESS_LABEL}:` && name instanceof Text) name.data = witness;
  }
}

/** Text typed behind a prompt lands in the prompt's span, and wouldn't count as written while that is marked. */
export function unmarkTypedPrompt(event: Event): void {
  if (!(event instanceof InputEvent) || !/^insert(From|.*Text$)/.test(event.inputType)) return;
  if (!(event.target instanceof HTMLElement) || !event.target.isContentEditable) return;
  const node = getSelection()?.anchorNode;
  const parent = node instanceof Element ? node : node?.parentElement;
  parent?.closest(`[${MARKER_ATTRIBUTE}]`)?.removeAttribute(MARKER_ATTRIBUTE);
}
