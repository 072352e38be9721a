import type { CaseBundleCase } from '../../src/shared/cases/case-bundle.ts';
import { QelTimeFormat } from '../../src/shared/time-format.ts';
import { readTimePair } from './time-pair.ts';

type IncidentTimes = Pick<CaseBundleCase, 'incidentStartAt' | 'incidentEndAt' | 'reportedAt'>;
/** The date field and time field of each incident time, in the order in which they are validated. */
type TimeFields = Readonly<
  Record<keyof IncidentTimes, readonly [date: HTMLInputElement, time: HTMLInputElement]>
>;

/** Returns the times in their stored form. If one is invalid, marks its field, shows the reason and returns undefined. */
export function readIncidentTimes(fields: TimeFields, message: HTMLElement): IncidentTimes | undefined {
  for (const field of Object.values(fields).flat()) field.ariaInvalid = null;
  const showMessage = (text: string) => {
    message.textContent = text;
    message.hidden = !text;
  };
  showMessage('');
  const refuse = (field: HTMLInputElement, reason: string) => {
    field.ariaInvalid = 'true';
    showMessage(reason);
    return undefined;
  };

  const times = { incidentStartAt: '', incidentEndAt: '', reportedAt: '' };
  for (const [member, [date, time]] of Object.entries(fields)) {
    // A half-typed date has the value '', and would silently be stored as no date.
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
