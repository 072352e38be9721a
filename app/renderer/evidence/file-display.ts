import type { EvidenceItem } from '../../src/shared/cases/evidence-item.ts';
import { QelTimeFormat } from '../../src/shared/time-format.ts';
import { parseLocalDateValue } from '../../src/shared/values/local-date.ts';

type NamedFile = Pick<EvidenceItem, 'mimeType' | 'originalName'>;
type IconRule = readonly [icon: string, extensions: RegExp, mimePrefix?: string];

const LIBRARY_ICONS: readonly IconRule[] = [
  ['file-video', /\.(mp4|mov|avi|mkv)$/i, 'video/'],
  ['file-image', /\.(jpe?g|png|gif|webp)$/i, 'image/'],
  ['file-pdf', /\.pdf$/i],
];

const DRAWER_ICONS: readonly IconRule[] = [
  ['file-video', /\.(mp4|mov|avi)$/i, 'video'],
  ['file-image', /\.(jpe?g|png|gif)$/i, 'image'],
  ['table', /\.(xlsx?|csv)$/i],
  ['file-pdf', /\.pdf$/i],
];

const iconBy =
  (rules: readonly IconRule[]) =>
  ({ mimeType, originalName }: NamedFile): string =>
    rules.find(
      ([, extensions, mimePrefix]) =>
        extensions.test(originalName) || (mimePrefix && mimeType.toLowerCase().startsWith(mimePrefix)),
    )?.[0] ?? 'file';

export const libraryIconOf = iconBy(LIBRARY_ICONS);
export const drawerIconOf = iconBy(DRAWER_ICONS);

const TYPES_BY_EXTENSION: readonly (readonly [type: string, extensions: RegExp])[] = [
  ['application/pdf', /\.pdf$/i],
  ['Document', /\.(docx?|txt|rtf|odt|md)$/i],
  ['Spreadsheet', /\.(xlsx?|csv|ods|tsv)$/i],
  ['Image', /\.(jpe?g|png|gif|bmp|webp|tiff?|heic|svg)$/i],
  ['Video', /\.(mp4|mov|avi|mkv|wmv|webm|m4v)$/i],
  ['Audio', /\.(mp3|wav|m4a|aac|ogg|flac)$/i],
];

/** The MIME type, else what the extension says, else the document type. */
export function resolveEvidenceDisplayType(
  item: NamedFile & Pick<EvidenceItem, 'storedName' | 'docType'>,
): string {
  const name = item.originalName || item.storedName;
  const byExtension = TYPES_BY_EXTENSION.find(([, extensions]) => extensions.test(name))?.[0];
  return item.mimeType.toLowerCase() || byExtension || item.docType.trim() || '—';
}

/** "2 KB (1,536 bytes)". */
export function formatExactSize(bytes: number): string {
  const exact = `(${bytes.toLocaleString()} bytes)`;
  if (bytes >= 1024 ** 3) return `${(bytes / 1024 ** 3).toFixed(1)} GB ${exact}`;
  if (bytes >= 1024 ** 2) return `${(bytes / 1024 ** 2).toFixed(1)} MB ${exact}`;
  return bytes >= 1024 ? `${Math.round(bytes / 1024)} KB ${exact}` : `${bytes} B ${exact}`;
}

const formatDay = (value: string | null): string =>
  QelTimeFormat.formatLocalDateTime(parseLocalDateValue(value), { includeTime: false, fallback: '' });

/** "Mar 05, 2025, 14:07". A date without a time is shown as that day in every time zone. */
export function formatEvidenceDateTime(value: string | null): string {
  if (!value) return '—';
  return QelTimeFormat.normalizeDateOnly(value) ? formatDay(value) : QelTimeFormat.formatLocalDateTime(value);
}

/** The local day of the event, else of the import; '' when it can't be read. */
export const libraryItemDate = ({
  eventAt,
  createdAt,
}: Pick<EvidenceItem, 'eventAt' | 'createdAt'>): string => formatDay(eventAt || createdAt);
