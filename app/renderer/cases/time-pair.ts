import { QelTimeFormat } from '../../src/shared/time-format.ts';

/** A local date and time in stored form ('' if both fields are empty), or the invalid field and the reason. */
export type TimePair =
  { readonly value: string } | { readonly field: HTMLInputElement; readonly message: string };

/** Reads a date field with its time field. A valid time is rewritten in its full form: 08:30. */
export function readTimePair(date: HTMLInputElement, time: HTMLInputElement): TimePair {
  const timeOfDay = QelTimeFormat.normalizeTimeOfDay(time.value);
  if (timeOfDay === null) {
    return { field: time, message: 'Enter time in 24-hour HH:mm format, such as 08:30 or 17:45.' };
  }
  if (time.value !== timeOfDay) time.value = timeOfDay;
  if (date.value && !timeOfDay) {
    return { field: time, message: 'Enter the time (HH:mm), or clear the date if the time is unknown.' };
  }
  if (!date.value && timeOfDay) {
    return { field: date, message: 'Enter the date, or clear the time if the date is unknown.' };
  }
  return { value: timeOfDay && `${date.value}T${timeOfDay}:00` };
}
