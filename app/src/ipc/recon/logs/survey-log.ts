import type { DateOrderInference } from '../../../shared/recon/recon-answers.ts';
import type { MappedHeaders } from '../../../shared/recon/recon-records.ts';
import { columnOf } from './column-mapping.ts';
import { type CsvRow, faulty } from './csv-parser.ts';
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
  const first = rows.next().value;
  const headers = first?.cells ?? [];
  const hasOneColumn = headers.filter(Boolean).length < 2;
  // Before the other rows, whose quotes would be out of place.
  if (first && hasOneColumn) assertSeparator(first);
  const mapping = mapColumns(headers);
  const timeColumn = columnOf('timestamp', headers, mapping.mappedHeaders);
  let rowCount = 0;
  /** The first row with several columns in a log that names only one. */
  let wideRow: CsvRow | undefined;
  for (const row of rows) {
    const { cells } = row;
    if (hasOneColumn && !wideRow && cells.filter(Boolean).length > 1) wideRow = row;
    inference.add(cells[timeColumn] ?? '');
    if (++rowCount > PREVIEW_ROWS) continue;
    // `fromEntries` keeps a header such as "__proto__", and the rightmost of repeated ones.
    preview.push(Object.fromEntries(headers.map((header, column) => [header, cells[column] ?? ''])));
  }
  if (first && wideRow) throw titleFault(first, wideRow);
  return { headers, preview, rowCount, mapping, dateOrderInference: inference.result() };
}

const SEPARATORS = { ';': 'semicolons', '\t': 'tabs', '|': 'vertical bars' };

function assertSeparator({ line, cells }: CsvRow): void {
  const separator = Object.entries(SEPARATORS).find(([sign]) =>
    cells.some((cell) => cell.includes(sign)),
  )?.[1];
  if (separator) {
    throw faulty(`The columns are separated by ${separator}. Export the log again, with commas.`, line);
  }
}

/** Many programs write a title above the names. */
function titleFault({ cells }: CsvRow, { line }: CsvRow): Error {
  const name = cells.find(Boolean);
  const found = name ? `only "${name}"` : 'no names';
  return faulty(
    `The first line must name all columns, but has ${found}. Delete what stands above the names.`,
    line,
  );
}
