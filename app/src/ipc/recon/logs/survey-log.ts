import type { DateOrderInference } from '../../../shared/recon/recon-answers.ts';
import type { MappedHeaders } from '../../../shared/recon/recon-records.ts';
import { columnOf } from './column-mapping.ts';
import { type LogFile, readLogRows } from './read-log.ts';
import { createDateOrderInference } from './timestamps.ts';

const PREVIEW_ROWS = 5;

export interface LogSurvey<Mapping> {
  /** Empty for a file without rows. */
  readonly headers: readonly string[];
  /** The first rows, by header. */
  readonly preview: readonly Readonly<Record<string, string>>[];
  /** Without the headers. */
  readonly rowCount: number;
  readonly mapping: Mapping;
  readonly dateOrderInference: DateOrderInference;
}

/** Reads a log once. `mapColumns` gets its headers and decides which column holds the times. */
export function surveyLog<Mapping extends { readonly mappedHeaders: MappedHeaders }>(
  file: LogFile,
  mapColumns: (headers: readonly string[]) => Mapping,
): LogSurvey<Mapping> {
  const preview: Record<string, string>[] = [];
  const inference = createDateOrderInference();
  const rows = readLogRows(file);
  const headers = rows.next().value ?? [];
  const mapping = mapColumns(headers);
  const timeColumn = columnOf('timestamp', headers, mapping.mappedHeaders);
  let rowCount = 0;
  for (const cells of rows) {
    inference.add(cells[timeColumn] ?? '');
    if (++rowCount > PREVIEW_ROWS) continue;
    // `fromEntries` keeps a header such as "__proto__", and the rightmost of repeated ones.
    preview.push(Object.fromEntries(headers.map((header, column) => [header, cells[column] ?? ''])));
  }
  return { headers, preview, rowCount, mapping, dateOrderInference: inference.result() };
}
