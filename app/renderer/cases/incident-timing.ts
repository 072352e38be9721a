/*
 * Shows the three incident times of the open case and saves them when a field changes. Typing
 * keeps a date and its time as a draft and notes the stored time that it replaces. A save
 * validates the fields, sends the valid times that differ from the record, and then drops the
 * drafts that it has stored. Loading a case fills the fields from its drafts or else from the
 * record. Drafts and replaced times are held by case id, so they outlast a change of case.
 */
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
/** The stored time that each draft replaces, by case and member. */
const timesBefore = new Map<string, string>();
/** Who types a refused time once more insists on it, but the browser sees no change. */
let isTypedSinceSave = false;

/** When the incident happened and when it was reported. */
export const qelIncidentTimingUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onCaseLoaded(loadIncidentTiming);
    onListUnsaved(() => drafts.hasAny() && 'incident times');
    onMarkup('data-qel-input', { 'incident-timing': keepDraft });
    onMarkup('data-qel-change', { 'save-incident-timing': saveIncidentTiming });
    onMarkup('data-qel-blur', {
      'incident-timing-left': () => isTypedSinceSave && void saveIncidentTiming(),
    });
  },
});

const pair = (id: string) =>
  [el<HTMLInputElement>(`${id}-date`), el<HTMLInputElement>(`${id}-time`)] as const;
/**
 * The reported time comes first, and so does its reason: readIncidentTimes checks the members in
 * this order and shows the first one it finds.
 */
const fields = () => ({
  reportedAt: pair('case-reported'),
  incidentStartAt: pair('case-incident-start'),
  incidentEndAt: pair('case-incident-end'),
});
type Member = keyof ReturnType<typeof fields>;
const pairs = () => Object.entries(fields()) as [Member, ReturnType<typeof pair>][];
const message = (): HTMLElement => el('case-incident-timing-message');

/** A date and its time are one draft: otherwise a colleague's hour could join the date that is being typed. */
function keepDraft(field: HTMLInputElement): void {
  const { bundle } = context.state;
  const [member, both] = pairs().find(([, pair]) => pair.includes(field)) ?? [];
  if (!bundle || !member || !both) return;
  const { id, [member]: stored } = bundle.case;
  // Noted at the first key of a draft only. Were it noted again later, a colleague's time that
  // arrived meanwhile would pass for the one that the user saw and meant to replace.
  if (!(field.id in drafts.typedIn(id))) timesBefore.set(`${id} ${member}`, stored);
  drafts.keep(id, ...both);
  isTypedSinceSave = true;
}

function loadIncidentTiming({ case: record }: CaseBundle): void {
  for (const [member, [date, time]] of pairs()) {
    // "2026-03-05T08:30:00" gives "2026-03-05" and "08:30"; an empty time gives two empty fields.
    const [day = '', timeOfDay = ''] = record[member].split('T');
    drafts.showAsOne(record.id, [date, day], [time, timeOfDay.slice(0, 5)]);
  }
  // Must follow the loop, as showAsOne drops a draft that equals the record. A message already in
  // view stays, since it may name the reason for a refusal.
  const isStored = !Object.keys(drafts.typedIn(record.id)).length;
  if (!isStored && message().hidden) message().textContent = 'These times are not saved yet.';
  message().hidden = isStored;
}

/** Saves the valid times, and names the others. */
async function saveIncidentTiming(): Promise<void> {
  // Cleared before the save, so that leaving the field right after a change does not save again; a
  // key typed meanwhile sets it anew.
  isTypedSinceSave = false;
  const { bundle } = context.state;
  if (!bundle) return;
  const { case: record } = bundle;
  const { times } = readIncidentTimes(fields(), message(), record);
  const typed = drafts.typedIn(record.id);
  // The date and time are kept together, so the id of the date is enough to find a draft of
  // either.
  const edited = pairs().filter(([, [date]]) => date.id in typed);
  const unsaved = edited.filter(([member]) => !(member in times));
  const names = unsaved.map(([, [date]]) => date.labels?.[0]?.textContent);
  // Comes after readIncidentTimes, which replaces the whole text. The names then stand before its
  // reason.
  if (names.length) message().prepend(`Not saved: ${names.join(', ')}. `);

  const changed = changedMembers(times, record);
  const placeOf = (member: string) => `${record.id} ${member}`;
  const shown = Object.fromEntries(
    Object.keys(changed).map((member) => [
      member,
      timesBefore.get(placeOf(member)) ?? record[member as Member],
    ]),
  );
  // Set before the answer is there: a second save begun meanwhile has to build on the time just
  // sent, not on the one which that replaces.
  for (const [member, time] of Object.entries(changed)) timesBefore.set(placeOf(member), time);
  // If the valid times equal the record, nothing is sent and they count as stored, so their drafts
  // can go.
  const isStored =
    !Object.keys(changed).length || (await saveCaseTexts('Saving the incident times', changed, shown));
  // The drafts stay. With no replaced time noted for them, the next save compares with the record
  // as it is then.
  if (!isStored) {
    // The refusal has named the present ones.
    for (const member of Object.keys(changed)) timesBefore.delete(placeOf(member));
    return;
  }
  const typedNow = drafts.typedIn(record.id);
  for (const [member, both] of edited) {
    // A pair that was typed in during the save stays a draft. The text as typed is what gets
    // compared, not its stored form, which may be written differently.
    const isSame = both.every(({ id }) => typedNow[id] === typed[id]);
    if (member in times && isSame) {
      drafts.forget(record.id, Object.fromEntries(both.map(({ id }) => [id, typed[id] ?? ''])));
    }
  }
  // Read again from the state, because another case may have been opened during the save.
  if (context.state.bundle) loadIncidentTiming(context.state.bundle);
}
