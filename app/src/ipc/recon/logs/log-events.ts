import type { StagedReconEvent } from '../../../db/recon/source-events.ts';
import type { DateOrder, MappedHeaders } from '../../../shared/recon/recon-records.ts';
import { columnOf, type ReconFieldName } from './column-mapping.ts';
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

/** Turns the rows of a log into events. `toEvent` returns undefined for a row of empty cells. */
export function createEventReader(headers: readonly string[], mapping: MappedHeaders, dateOrder: DateOrder) {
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
  let lastTime = { text: '', parsed: '' };

  function readTime(text: string): string {
    if (text === lastTime.text) {
      if (text && !lastTime.parsed) failures++;
      return lastTime.parsed;
    }
    const instant = parseTimestamp(text, dateOrder);
    lastTime = { text, parsed: instant === null ? '' : new Date(instant).toISOString() };
    if (instant === null) failures++;
    return lastTime.parsed;
  }

  return {
    /** Of the rows so far: how many have a time that can't be read, and what their dates prove. */
    summary: () => ({ failures, dateOrderInference: inference.result() }),

    toEvent(cells: readonly string[]): StagedReconEvent | undefined {
      if (cells.every((cell) => !cell)) return undefined;
      const cellAt = (column: number) => cells[column] ?? '';
      const date = cellAt(dateColumn);
      inference.add(date);
      const time = date && cellAt(timeColumn);
      const originalTs = time ? `${date} ${time}` : date;
      const payload = payloadColumns.map(({ name, column }) => name + JSON.stringify(cellAt(column)));
      return [
        originalTs,
        readTime(originalTs),
        ...textColumns.map(cellAt),
        `{${payload.join()}}`,
      ] as unknown as StagedReconEvent;
    },
  };
}
