import { MONTHS } from '../time-format.ts';

const ENTERED_TIME = /^(\d{4})-(\d\d)-(\d\d)T(\d\d:\d\d)(?::(\d\d)(?:\.\d+)?)?(?:Z|([+-]\d\d:\d\d))$/;

/** Shows when a statement was taken with the offset that was entered, whatever this computer's time zone. */
export function formatStatementTimestamp(value: string): string {
  const [, year, month, day, time, seconds = '00', offset = ''] = ENTERED_TIME.exec(value.trim()) ?? [];
  const monthName = MONTHS[Number(month) - 1];
  return monthName ? `${monthName} ${day}, ${year}, ${time}:${seconds} UTC${offset}` : value.trim() || '-';
}
