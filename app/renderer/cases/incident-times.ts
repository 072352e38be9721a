import type { CaseBundleCase } from '../../src/shared/cases/case-bundle.ts';
import { QelTimeFormat } from '../../src/shared/time-format.ts';
import { readTimePair } from './time-pair.ts';

type IncidentTimes = Pick<CaseBundleCase, 'incidentStartAt' | 'incidentEndAt' | 'reportedAt'>;
/** The date field and time field of each incident time, in the order in which they are validated. */
type TimeFields = Readonly<
  Record<keyof IncidentTimes, readonly [date: HTMLInputElement, time: HTMLInputElement]>
>;

interface TypedTimes {
  /** The valid ones, in their stored form. */
  readonly times: Partial<IncidentTimes>;
  readonly areAllValid: boolean;
}

/**
 * Marks the fields that aren't valid, and shows the first reason. Incident start and end must fit together; where one of
 * them isn't valid, its `stored` value counts.
 */
export function readIncidentTimes(
  fields: TimeFields,
  message: HTMLElement,
  stored?: IncidentTimes,
): TypedTimes {
  for (const field of Object.values(fields).flat()) field.ariaInvalid = null;
  const reasons: string[] = [];
  const refuse = (field: HTMLInputElement, reason: string) => {
    field.ariaInvalid = 'true';
    reasons.push(reason);
  };

  const times = new Map<string, string>();
  for (const [member, [date, time]] of Object.entries(fields)) {
    const pair = readTimePair(date, time);
    // A half-typed date has the value '', and would silently be stored as no date.
    if (date.validity.badInput) refuse(date, 'Enter the whole date, or clear it if it is unknown.');
    else if ('message' in pair) refuse(pair.field, pair.message);
    else times.set(member, pair.value);
  }
  const { valid, field, error } = QelTimeFormat.validateIncidentChronology(
    times.get('incidentStartAt') ?? stored?.incidentStartAt,
    times.get('incidentEndAt') ?? stored?.incidentEndAt,
  );
  if (!valid) {
    refuse(fields[field === 'start' ? 'incidentStartAt' : 'incidentEndAt'][1], error);
    times.delete('incidentStartAt');
    times.delete('incidentEndAt');
  }
  const [reason = ''] = reasons;
  Object.assign(message, { textContent: reason, hidden: !reason });
  return { times: Object.fromEntries(times), areAllValid: !reason };
}
