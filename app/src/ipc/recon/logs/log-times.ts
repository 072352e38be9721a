import type { DateOrder, MappedHeaders } from '../../../shared/recon/recon-records.ts';
import { columnOf, namesUtc } from './column-mapping.ts';
import { type LogTime, parseTimestamp } from './timestamps.ts';
import { createZoneClock } from './zone-clock.ts';

export interface LogTimes {
  /** The row's date as the log has it, without a time of day from another column. */
  dateOf(cells: readonly string[]): string;
  /** The row's whole time as the log has it; '' for a row without a date. */
  textOf(cells: readonly string[]): string;
}

/** Finds the time in the rows of a log, whose device may write its parts into several columns. */
export function findLogTimes(headers: readonly string[], mapping: MappedHeaders): LogTimes {
  const dateColumn = columnOf('timestamp', headers, mapping);
  const otherColumns = [columnOf('_time_part', headers, mapping), columnOf('_half_day', headers, mapping)];
  const dateOf = (cells: readonly string[]) => cells[dateColumn] ?? '';
  return {
    dateOf,
    textOf(cells) {
      const date = dateOf(cells);
      const others = otherColumns.map((column) => cells[column]);
      // Exports of phones have the date once more in the column of the time.
      const isRepeated = others[0]?.startsWith(`${date} `);
      return date && [isRepeated ? '' : date, ...others].filter(Boolean).join(' ');
    },
  };
}

/** The headers of the columns that hold date and time of day. */
export const timeHeadersOf = (headers: readonly string[], mapping: MappedHeaders): readonly string[] =>
  (['timestamp', '_time_part'] as const).flatMap((field) => headers[columnOf(field, headers, mapping)] ?? []);

/** Returns the function that reads such a time. Without a zone in text or header, it is one of the given time zone. */
export function createTimeReader(
  headers: readonly string[],
  mapping: MappedHeaders,
  { dateOrder, timeZone }: { readonly dateOrder: DateOrder; readonly timeZone: string },
): (text: string) => LogTime | null {
  const isUtc = timeHeadersOf(headers, mapping).some(namesUtc);
  const clock = createZoneClock(isUtc ? 'UTC' : timeZone);
  return (text) => {
    const time = parseTimestamp(text, dateOrder, clock);
    return time && isUtc ? { ...time, isZoneAssumed: false } : time;
  };
}
