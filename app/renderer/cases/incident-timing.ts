import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { onCaseLoaded } from '../page/open-case.ts';
import { onSessionEnd } from '../page/session.ts';
import { saveToCase, withCase } from './case-changes.ts';
import { readIncidentTimes } from './incident-times.ts';
import { writeTimePair } from './time-pair.ts';

const PAIRS = {
  reportedAt: 'case-reported',
  incidentStartAt: 'case-incident-start',
  incidentEndAt: 'case-incident-end',
} as const;
type Member = keyof typeof PAIRS;
const MEMBERS = Object.keys(PAIRS) as Member[];

let context: Pick<PageContext, 'api' | 'state'>;
/** What stands in the six fields of each case whose times have been edited and not been stored since. */
const drafts = new Map<number, readonly string[]>();

/** When the incident happened and when it was reported. */
export const qelIncidentTimingUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onCaseLoaded(loadIncidentTiming);
    onMarkup('data-qel-input', { 'incident-timing': keepDraft });
    onMarkup('data-qel-change', { 'save-incident-timing': saveIncidentTiming });
    onSessionEnd(() => drafts.clear());
  },
});

const fieldsOf = (member: Member) =>
  [el<HTMLInputElement>(`${PAIRS[member]}-date`), el<HTMLInputElement>(`${PAIRS[member]}-time`)] as const;
const allFields = (): readonly HTMLInputElement[] => MEMBERS.flatMap(fieldsOf);

function keepDraft(): void {
  const { bundle } = context.state;
  if (bundle)
    drafts.set(
      bundle.case.id,
      allFields().map(({ value }) => value),
    );
}

function loadIncidentTiming({ case: record }: CaseBundle): void {
  const draft = drafts.get(record.id);
  if (!draft) for (const member of MEMBERS) writeTimePair(...fieldsOf(member), record[member]);
  draft?.forEach((value, place) => {
    const field = allFields()[place];
    // A date that is only half typed has no value yet, and would lose its first half.
    if (field && field.value !== value) field.value = value;
  });
}

async function saveIncidentTiming(): Promise<void> {
  const { bundle } = context.state;
  const fields = {
    reportedAt: fieldsOf('reportedAt'),
    incidentStartAt: fieldsOf('incidentStartAt'),
    incidentEndAt: fieldsOf('incidentEndAt'),
  };
  const times = readIncidentTimes(fields, el('case-incident-timing-message'));
  if (!bundle || !times) return;
  const { id } = bundle.case;
  keepDraft();
  const draft = drafts.get(id);
  const saved = await saveToCase({
    action: 'Saving the incident times',
    send: (caseId) => context.api.caseUpdate(caseId, times),
    adopt: withCase(times),
  });
  if (saved && drafts.get(id) === draft) drafts.delete(id);
}
