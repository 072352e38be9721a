import type { ReconLogEvent } from '../../../db/recon/source-events.ts';
import type { DateOrder, MappedHeaders } from '../../../shared/recon/recon-records.ts';
import { columnOf, type ReconFieldName } from './column-mapping.ts';
import type { CsvRow } from './csv-parser.ts';
import { type LogFile, readLogRows } from './read-log.ts';
import { createDateOrderInference, parseTimestamp } from './timestamps.ts';

/** The fields that an event takes over as they are. */
const TEXT_FIELDS: readonly ReconFieldName[] = [
  'event_type',
  'description',
  'source_system',
  'device',
  'person',
  'location',
  'vehicle',
  'organization',
];

const ROWS_BETWEEN_CHECKS = 1000;
/** Of an unreadable time. */
const LONGEST_EXAMPLE = 60;

/** Turns the rows of a log into events, without those of empty cells. */
export function readLogEvents(
  file: LogFile,
  mapping: MappedHeaders,
  dateOrder: DateOrder,
  throwIfCancelled: () => void,
) {
  const rows = readLogRows(file);
  const headers = rows.next().value?.cells ?? [];
  const dateColumn = columnOf('timestamp', headers, mapping);
  const timeColumn = columnOf('_time_part', headers, mapping);
  const textColumns = TEXT_FIELDS.map((field) => columnOf(field, headers, mapping));
  // The row is written as text, since a record would sort headers such as "1". The rightmost of repeated ones counts.
  const payloadColumns = [...new Set(headers)].map((header) => ({
    name: `${JSON.stringify(header)}:`,
    column: headers.lastIndexOf(header),
  }));
  const inference = createDateOrderInference();
  let failures = 0;
  let firstFailure = '';
  const cut = createRowTally('have more values than the log has columns, and lost the last ones.');
  const unreadable = createRowTally("have letters that can't be read, because the log isn't in UTF-8.");
  let lastTime = { text: '', parsed: '' };

  function readTime(text: string, line: number): string {
    if (text !== lastTime.text) {
      const instant = parseTimestamp(text, dateOrder);
      lastTime = { text, parsed: instant === null ? '' : new Date(instant).toISOString() };
    }
    // A row without a time is no failure.
    if (text && !lastTime.parsed) {
      failures++;
      firstFailure ||= `The first is in line ${line}: "${text.slice(0, LONGEST_EXAMPLE)}".`;
    }
    return lastTime.parsed;
  }

  function toEvent({ line, cells }: CsvRow): ReconLogEvent {
    // A comma in a text that isn't quoted begins another cell, for which there is no column.
    if (cells.length > headers.length && cells.some((cell, column) => cell && column >= headers.length)) {
      cut.add(line);
    }
    const cellAt = (column: number) => cells[column] ?? '';
    const date = cellAt(dateColumn);
    inference.add(date);
    const time = date && cellAt(timeColumn);
    const originalTs = time ? `${date} ${time}` : date;
    const payload = payloadColumns.map(({ name, column }) => name + JSON.stringify(cellAt(column))).join();
    if (payload.includes('\ufffd')) unreadable.add(line);
    return [
      originalTs,
      readTime(originalTs, line),
      ...textColumns.map(cellAt),
      `{${payload}}`,
    ] as unknown as ReconLogEvent;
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
    const others = [...cut.describe(), ...unreadable.describe()];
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
    summary: () => ({ failures, ...describeFaults(), dateOrderInference: inference.result() }),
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
