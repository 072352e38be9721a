import { provenDateOrder } from '../../../shared/recon/date-order.ts';
import type { DateOrderInference, FirstLogTime } from '../../../shared/recon/recon-answers.ts';
import { excerptAt } from '../../../shared/text.ts';
import { type CsvRow, faulty } from './csv-parser.ts';
import type { LogReading } from './log-events.ts';
import { createTimeReader, findLogTimes } from './log-times.ts';
import { type LogFile, nameColumns, readLogRows } from './read-log.ts';
import { createDateOrderInference } from './timestamps.ts';

const PREVIEW_ROWS = 5;
/** A cell may hold a whole file, and everybody would wait while the host passes it on. */
const LONGEST_CELL = 200;
const cut = (text: string): string => excerptAt(text, 0, LONGEST_CELL);

export interface LogSurvey<Mapping> {
  /** Empty for a file without rows. */
  readonly headers: readonly string[];
  /** The first rows, by header. Long cells are cut, and then end in "…". */
  readonly preview: readonly Readonly<Record<string, string>>[];
  /** Without the headers. */
  readonly rowCount: number;
  readonly mapping: Mapping;
  readonly dateOrderInference: DateOrderInference;
  readonly firstTime: FirstLogTime | null;
}

/** Reads a log once. `mapColumns` gets its headers and decides which column holds the times. */
export function surveyLog<Mapping extends LogReading>(
  file: LogFile,
  mapColumns: (headers: readonly string[]) => Mapping,
): LogSurvey<Mapping> {
  const preview: Record<string, string>[] = [];
  const inference = createDateOrderInference();
  const allRows = readLogRows(file);
  const first = allRows.next().value;
  const names = first?.cells ?? [];
  const hasOneColumn = names.filter(Boolean).length < 2;
  // Before the other rows, whose quotes would be out of place.
  if (first && hasOneColumn) assertSeparator(first);
  const { headers, rows } = nameColumns(names, allRows);
  const mapping = mapColumns(headers);
  const times = findLogTimes(headers, mapping.mappedHeaders);
  let rowCount = 0;
  let firstText = '';
  /** The first row with several columns in a log that names only one. */
  let wideRow: CsvRow | undefined;
  for (const row of rows) {
    const { cells } = row;
    if (hasOneColumn && !wideRow && cells.filter(Boolean).length > 1) wideRow = row;
    inference.add(times.dateOf(cells));
    firstText ||= times.textOf(cells);
    if (++rowCount > PREVIEW_ROWS) continue;
    // `fromEntries` keeps a header such as "__proto__", and the rightmost of repeated ones.
    preview.push(Object.fromEntries(headers.map((header, column) => [header, cut(cells[column] ?? '')])));
  }
  if (first && wideRow) throw titleFault(first, wideRow);
  const dateOrderInference = inference.result();
  const dateOrder = provenDateOrder(mapping.dateOrder, dateOrderInference);
  const time = createTimeReader(headers, mapping.mappedHeaders, { ...mapping, dateOrder })(firstText);
  const firstTime = firstText
    ? {
        text: cut(firstText),
        readAs: time && new Date(time.instant).toISOString(),
        assumedTimeZone: time?.isZoneAssumed ? mapping.timeZone : null,
      }
    : null;
  return { headers, preview, rowCount, mapping, dateOrderInference, firstTime };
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
  const found = name ? `only "${cut(name)}"` : 'no names';
  return faulty(
    `The first line must name all columns, but has ${found}. Delete what stands above the names.`,
    line,
  );
}
