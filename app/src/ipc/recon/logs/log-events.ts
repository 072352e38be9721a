import type { ReconLogEvent } from '../../../db/recon/parsed-log.ts';
import type { DateOrder, MappedHeaders } from '../../../shared/recon/recon-records.ts';
import { columnOf, namesTimeZone, type ReconFieldName } from './column-mapping.ts';
import type { CsvRow } from './csv-parser.ts';
import { createTimeReader, findLogTimes, timeHeadersOf } from './log-times.ts';
import { type LogFile, nameColumns, readLogRows } from './read-log.ts';
import { createDateOrderInference, type LogTime } from './timestamps.ts';

const ROWS_BETWEEN_CHECKS = 1000;
/** Of an unreadable time. */
const LONGEST_EXAMPLE = 60;

export interface LogReading {
  readonly mappedHeaders: MappedHeaders;
  readonly dateOrder: DateOrder;
  /** For times that name no zone. */
  readonly timeZone: string;
  /** Whether `timeZone` only stands in for this computer's, which is unknown. */
  readonly isZoneUnknown?: boolean;
}

/** The texts that an event takes over from its log as they are. */
type LogText = Extract<keyof ReconLogEvent, ReconFieldName>;

const forEachText = <Value>(take: (field: LogText) => Value): Readonly<Record<LogText, Value>> => ({
  event_type: take('event_type'),
  description: take('description'),
  source_system: take('source_system'),
  device: take('device'),
  person: take('person'),
  location: take('location'),
  vehicle: take('vehicle'),
  organization: take('organization'),
});

/** Turns the rows of a log into events, without those of empty cells. */
export function readLogEvents(file: LogFile, reading: LogReading, throwIfCancelled: () => void) {
  const mapping = reading.mappedHeaders;
  const allRows = readLogRows(file);
  const { headers, rows } = nameColumns(allRows.next().value?.cells ?? [], allRows);
  const times = findLogTimes(headers, mapping);
  const readTime = createTimeReader(headers, mapping, reading);
  const textColumns = forEachText((field) => columnOf(field, headers, mapping));
  // The row is written as text, since a record would sort headers such as "1". The rightmost of repeated ones counts.
  const payloadColumns = [...new Set(headers)].map((header) => ({
    name: `${JSON.stringify(header)}:`,
    column: headers.lastIndexOf(header),
  }));
  const timeHeaders = timeHeadersOf(headers, mapping);
  const zoneColumn = headers.find((header) => namesTimeZone(header, timeHeaders.includes(header)));
  const inference = createDateOrderInference();
  const seen = createTimeSummary();
  let failures = 0;
  let firstFailure = '';
  const faults = {
    untimed: createRowTally(
      columnOf('timestamp', headers, mapping) < 0
        ? 'have no place on the timeline, because no column is mapped as Timestamp.'
        : 'have no time and will appear without a timeline position.',
    ),
    repeated: createRowTally(
      'are in the hour that clocks repeat in autumn, and were read as its first pass.',
    ),
    dateOnly: createRowTally('have a date without a time of day, and stand at midnight.'),
    cut: createRowTally('have more values than the log has columns, and lost the last ones.'),
    unreadable: createRowTally("have letters that can't be read, because the log isn't in UTF-8."),
  };
  let last: { readonly text: string; readonly time: LogTime | null; readonly iso: string } | undefined;

  /** Returns '' for a row without a time that can be read. */
  function timeOf(text: string, line: number): string {
    if (!text) {
      faults.untimed.add(line);
      return '';
    }
    if (text !== last?.text) {
      const time = readTime(text);
      last = { text, time, iso: time ? new Date(time.instant).toISOString() : '' };
    }
    if (last.time) {
      seen.add(last.time);
      if (last.time.isRepeated) faults.repeated.add(line);
      if (last.time.isDateOnly) faults.dateOnly.add(line);
    } else {
      failures++;
      firstFailure ||= `The first is in line ${line}: "${text.slice(0, LONGEST_EXAMPLE)}".`;
    }
    return last.iso;
  }

  function toEvent({ line, cells }: CsvRow): ReconLogEvent {
    // A comma in a text that isn't quoted begins another cell, for which there is no column.
    if (cells.length > headers.length && cells.some((cell, column) => cell && column >= headers.length)) {
      faults.cut.add(line);
    }
    const cellAt = (column: number) => cells[column] ?? '';
    inference.add(times.dateOf(cells));
    const originalTs = times.textOf(cells);
    const payload = payloadColumns.map(({ name, column }) => name + JSON.stringify(cellAt(column))).join();
    if (payload.includes('\ufffd')) faults.unreadable.add(line);
    return {
      original_ts: originalTs,
      parsed_ts: timeOf(originalTs, line),
      ...forEachText((field) => cellAt(textColumns[field])),
      raw_payload_json: `{${payload}}`,
    };
  }

  function* readEvents(): Generator<ReconLogEvent, void> {
    let count = 0;
    for (const row of rows) {
      if (count++ % ROWS_BETWEEN_CHECKS === 0) throwIfCancelled();
      if (row.cells.some(Boolean)) yield toEvent(row);
    }
  }

  /** What the user should know of the events so far: `notice` at once, `warnings` also later. */
  function describeFaults() {
    const unread = `${failures} row(s) had unparseable timestamps and will appear without a timeline position.`;
    const others = Object.values(faults).flatMap((fault) => fault.describe());
    if (zoneColumn !== undefined && seen.summary().isZoneAssumed) {
      others.push(
        `The times were read as ${reading.timeZone}. Check that the column "${zoneColumn}" says the same.`,
      );
    }
    if (reading.isZoneUnknown && seen.summary().isZoneAssumed) {
      others.push(
        `The times were read as ${reading.timeZone}, because this computer's time zone is unknown.`,
      );
    }
    const warnings = [...(failures ? [`${unread} ${firstFailure}`] : []), ...others];
    const notices = [
      ...(failures ? [`${failures} rows had unreadable timestamps. ${firstFailure}`] : []),
      ...others,
    ];
    return { warnings, notice: notices.length ? `⚠ ${notices.join(' ')}` : '' };
  }

  return {
    events: readEvents(),
    /** Of the events so far: how many have a time that can't be read, what else is wrong, and what their dates prove. */
    summary: () => ({
      parseFailures: failures,
      ...describeFaults(),
      ...seen.summary(),
      dateOrderInference: inference.result(),
    }),
  };
}

/** Counts the rows that have a fault, and remembers where the first of them is. */
function createRowTally(fault: string) {
  let count = 0;
  let firstLine = 0;
  return {
    add(line: number): void {
      count++;
      firstLine ||= line;
    },
    describe: () => (count ? [`${count} row(s) ${fault} The first is line ${firstLine}.`] : []),
  };
}

/** Gathers what the times of a log have in common. */
function createTimeSummary() {
  let first = Number.POSITIVE_INFINITY;
  let last = Number.NEGATIVE_INFINITY;
  let before = Number.NaN;
  let steps = 0;
  let isZoneAssumed = false;
  const isoOf = (instant: number) => (Number.isFinite(instant) ? new Date(instant).toISOString() : null);
  return {
    add(time: LogTime): void {
      const { instant } = time;
      first = Math.min(first, instant);
      last = Math.max(last, instant);
      steps += Math.sign(instant - before) || 0;
      before = instant;
      isZoneAssumed ||= time.isZoneAssumed;
    },
    summary: () => ({
      /** Null without any time. */
      firstTime: isoOf(first),
      lastTime: isoOf(last),
      /** Whether the log runs backwards. */
      isNewestFirst: steps < 0,
      /** Whether any time names no zone. */
      isZoneAssumed,
    }),
  };
}
