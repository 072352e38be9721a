import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import { changedMembers } from '../page/changed-members.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseLoaded } from '../page/open-case.ts';
import { onListUnsaved } from '../page/pending-edits.ts';
import { saveCaseTexts } from './case-changes.ts';
import { createFieldDrafts } from './field-drafts.ts';
import { readIncidentTimes } from './incident-times.ts';

let context: Pick<PageContext, 'state'>;
const drafts = createFieldDrafts();

/** When the incident happened and when it was reported. */
export const qelIncidentTimingUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onCaseLoaded(loadIncidentTiming);
    onListUnsaved(() => drafts.hasAny() && 'incident times');
    onMarkup('data-qel-input', { 'incident-timing': keepDraft });
    onMarkup('data-qel-change', { 'save-incident-timing': saveIncidentTiming });
  },
});

const pair = (id: string) =>
  [el<HTMLInputElement>(`${id}-date`), el<HTMLInputElement>(`${id}-time`)] as const;
const fields = () => ({
  reportedAt: pair('case-reported'),
  incidentStartAt: pair('case-incident-start'),
  incidentEndAt: pair('case-incident-end'),
});
const message = (): HTMLElement => el('case-incident-timing-message');

function keepDraft(field: HTMLInputElement): void {
  const { bundle } = context.state;
  if (bundle) drafts.keep(bundle.case.id, field);
}

function loadIncidentTiming({ case: record }: CaseBundle): void {
  for (const [member, [date, time]] of Object.entries(fields())) {
    const [day = '', timeOfDay = ''] = record[member as keyof ReturnType<typeof fields>].split('T');
    drafts.show(record.id, date, day);
    drafts.show(record.id, time, timeOfDay.slice(0, 5));
  }
  const isStored = !Object.keys(drafts.typedIn(record.id)).length;
  if (!isStored && message().hidden) message().textContent = 'These times are not saved yet.';
  message().hidden = isStored;
}

/** Saves the valid times, and names the others. */
async function saveIncidentTiming(): Promise<void> {
  const { bundle } = context.state;
  if (!bundle) return;
  const { case: record } = bundle;
  const { times } = readIncidentTimes(fields(), message(), record);
  const typed = drafts.typedIn(record.id);
  const unsaved = Object.entries(fields()).flatMap(([member, pair]) =>
    member in times || !pair.some(({ id }) => id in typed) ? [] : [pair],
  );
  const names = unsaved.map(([date]) => date.labels?.[0]?.textContent);
  if (names.length) message().prepend(`Not saved: ${names.join(', ')}. `);

  const changed = changedMembers(times, record);
  const isStored =
    !Object.keys(changed).length || (await saveCaseTexts('Saving the incident times', changed, record));
  if (!isStored) return;
  const unsavedIds = unsaved.flat().map(({ id }) => id);
  drafts.forget(
    record.id,
    Object.fromEntries(Object.entries(typed).filter(([id]) => !unsavedIds.includes(id))),
  );
  if (context.state.bundle) loadIncidentTiming(context.state.bundle);
}
