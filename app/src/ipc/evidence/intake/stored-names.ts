/** The names under which imported files are stored. Whether a name is free on the disk is settled afterwards. */
import {
  firstFreeName,
  formatTimeToken,
  joinNameSegments,
  nameSegments,
  qelFormatFileNamingDateToken,
  sanitizeDescriptionToken,
  sanitizeToken,
  splitExtension,
} from '../../../shared/evidence/name-template.ts';
import { safeName, withoutTrailingDots } from '../../../shared/safe-name.ts';
import type { FileNamingSettings } from '../../../shared/settings/file-naming.ts';

const MAX_NAME_LENGTH = 255;
/** Most of Windows' other programs can't open a file with a longer path. */
const MAX_WINDOWS_PATH_LENGTH = 259;

/** Marks the description's place in a joined name. No token holds it, and a separator is a single character. */
const DESCRIPTION_MARK = '<description>';

export interface StoredNameRequest {
  readonly originalName: string;
  /** When the file's turn began, as an ISO time. */
  readonly eventAt: string;
  readonly caseNo: string;
  /** Where the file will lie. */
  readonly folder: string;
  readonly fileNaming: FileNamingSettings;
  /** The stored names of the case's items, in lower case. */
  readonly existingStoredNames: ReadonlySet<string>;
  readonly platform?: NodeJS.Platform;
}

/** The template name. It is spelled in ASCII, which all archive tools handle reliably. */
export function resolveAutoLockedStoredName(request: StoredNameRequest): string {
  const { originalName, eventAt, caseNo, fileNaming } = request;
  const [stem, extension] = splitOriginalName(originalName);
  const time = new Date(eventAt);
  const values = {
    case: sanitizeToken(caseNo),
    date: qelFormatFileNamingDateToken(time, fileNaming.dateFormat),
    time: formatTimeToken(time),
    description: DESCRIPTION_MARK,
    docType: 'EVD',
    initials: sanitizeToken(fileNaming.defaultInitials),
  };
  const joined = joinNameSegments(nameSegments(values, fileNaming), fileNaming);
  const [prefix = '', suffix = ''] = joined.split(DESCRIPTION_MARK);
  const description = sanitizeDescriptionToken(stem) || 'file';
  return chooseName(request, [prefix, description, suffix], extension.toLowerCase() || '.dat');
}

/** The original name with a UTC time stamp: "report_2026-12-21_200645123.docx". */
export function resolveImportedStoredName(request: StoredNameRequest): string {
  const [stem, extension] = splitOriginalName(request.originalName);
  const stamp = request.eventAt.replace(/[:.Z]/g, '').replace('T', '_');
  return chooseName(request, ['', safeName(stem), request.fileNaming.separator + stamp], extension);
}

const splitOriginalName = (name: string) => splitExtension(withoutTrailingDots(name));

function chooseName(
  { folder, fileNaming, existingStoredNames, platform = process.platform }: StoredNameRequest,
  [prefix, sourceDerived, suffix]: readonly [string, string, string],
  extension: string,
): string {
  return firstFreeName(
    (sequence) =>
      budgetWindowsStoredName(prefix, sourceDerived, suffix + sequence + extension, folder, platform),
    fileNaming.separator,
    (name) => fileNaming.autoSequence && existingStoredNames.has(name),
  );
}

/** Shortens only the text taken from the original name, and leaves room for the longest suffix of `uniquePath`. */
function budgetWindowsStoredName(
  prefix: string,
  sourceDerived: string,
  suffix: string,
  folder: string,
  platform: NodeJS.Platform,
): string {
  // Windows counts UTF-16 code units; other systems count UTF-8 bytes, of which there are never fewer.
  const lengthOf = (text: string) => (platform === 'win32' ? text.length : Buffer.byteLength(text));
  let room = MAX_NAME_LENGTH - lengthOf(`${prefix}${suffix}_${Date.now()}`);
  if (room < 0) {
    throw new Error(
      'Evidence intake cannot create a stored filename because required naming fields, the extension, and collision allowance exceed 255 UTF-16 code units.',
    );
  }
  if (platform === 'win32') {
    room = Math.min(room, room + MAX_WINDOWS_PATH_LENGTH - MAX_NAME_LENGTH - `${folder}\\`.length);
  }
  let kept = '';
  for (const character of sourceDerived) {
    room -= lengthOf(character);
    if (room < 0) break;
    kept += character;
  }
  return safeName(prefix + kept + suffix);
}
