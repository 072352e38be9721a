import type { CaseBundleCase } from '../../src/shared/cases/case-bundle.ts';
import { QelTimeFormat } from '../../src/shared/time-format.ts';
import { readTimePair } from './time-pair.ts';

type IncidentTimes = Pick<CaseBundleCase, 'incidentStartAt' | 'incidentEndAt' | 'reportedAt'>;
/** The date and the time of each. What is wrong is told in this order. */
type TimeFields = Readonly<
  Record<keyof IncidentTimes, readonly [date: HTMLInputElement, time: HTMLInputElement]>
>;

/** The times as cases store them; undefined after showing what is wrong with them, and where. */
export function readIncidentTimes(fields: TimeFields, message: HTMLElement): IncidentTimes | undefined {
  for (const field of Object.values(fields).flat()) field.ariaInvalid = null;
  const say = (text: string) => {
    message.textContent = text;
    message.hidden = !text;
  };
  say('');
  const refuse = (field: HTMLInputElement, reason: string) => {
    field.ariaInvalid = 'true';
    say(reason);
    return undefined;
  };

  const times = { incidentStartAt: '', incidentEndAt: '', reportedAt: '' };
  for (const [member, [date, time]] of Object.entries(fields)) {
    // What is typed only in part has no value, and would be lost without a word.
    if (date.validity.badInput) return refuse(date, 'Enter the whole date, or clear it if it is unknown.');
    const pair = readTimePair(date, time);
    if ('message' in pair) return refuse(pair.field, pair.message);
    times[member as keyof IncidentTimes] = pair.value;
  }
  const { incidentStartAt, incidentEndAt } = times;
  const { valid, field, error } = QelTimeFormat.validateIncidentChronology(incidentStartAt, incidentEndAt);
  if (valid) return times;
  return refuse(fields[field === 'start' ? 'incidentStartAt' : 'incidentEndAt'][1], error);
}
