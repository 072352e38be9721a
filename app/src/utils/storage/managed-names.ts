import nodePath, { type PlatformPath } from 'node:path';
import { QelError } from '../../shared/errors.ts';
import { DIRECTION_CONTROLS, safeName, withoutTrailingDots } from '../../shared/safe-name.ts';

/** Characters forbidden in Windows names; the second class matches control characters. */
const UNSTORABLE = /[<>:"/\\|?*]|[^ -\uffff]/g;
/** The longest name of a file or folder. */
const MAX_NAME_LENGTH = 255;
const DEVICE_NAME = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])(\..*)?$/i;

export const CASE_IDENTITY_INVALID = 'QEL_CASE_STORAGE_IDENTITY_INVALID';

export interface ManagedCaseIdentity {
  readonly caseNo: string;
  /** The name of the case's folder. */
  readonly segment: string;
  /** Two numbers with one key would share a folder on Windows. */
  readonly key: string;
}

/** One safe part of a file or folder name. */
export const sanitizeSegment = (text: string, fallback = 'item'): string =>
  text
    .trim()
    .replace(UNSTORABLE, '_')
    .replace(DIRECTION_CONTROLS, '_')
    .replace(/[\s_]+/g, '_')
    .replace(/^_|_$/g, '')
    .slice(0, 120)
    .replace(/[\ud800-\udbff]$/, '') || fallback; // The cut may split a surrogate pair, which the database can't store.

/** Whether Windows stores a file or folder under exactly this name. */
export const isStorableName = (name: string): boolean =>
  name.search(UNSTORABLE) < 0 && !DEVICE_NAME.test(name) && !/[. ]$/.test(name);

/** The closest name that Windows can store. `fallback` replaces a name made of dots alone. */
export function toStorableName(name: string, fallback: string): string {
  const cleaned = withoutTrailingDots(safeName(name)) || fallback;
  return DEVICE_NAME.test(cleaned) ? `_${cleaned}` : cleaned;
}

/** Refuses a case number that Windows can't store, or would store as another one. */
export function normalizeManagedCaseIdentity(caseNo: string): ManagedCaseIdentity {
  const fault = faultOf(caseNo);
  if (fault) throw new QelError(CASE_IDENTITY_INVALID, fault);
  const segment = segmentOf(caseNo);
  return { caseNo: segment, segment, key: segment.toLowerCase() };
}

/** The name of the case's folder, or null for a number that can't be stored. */
export const managedCaseSegment = (caseNo: string): string | null =>
  faultOf(caseNo) ? null : segmentOf(caseNo);

/** The first other case that would share its folder with this number. */
export function findManagedCaseIdentityCollision<
  Row extends { readonly id: number; readonly case_no: string },
>(rows: readonly Row[], caseNo: string, excludeId?: number): Row | null {
  const { key } = normalizeManagedCaseIdentity(caseNo);
  const collides = (row: Row) => segmentOf(row.case_no).toLowerCase() === key && !faultOf(row.case_no);
  return rows.find((row) => row.id !== excludeId && collides(row)) ?? null;
}

/** The name under which the system opens a folder: Windows ignores streams, trailing dots, blanks and letter case. */
export const managedFolderKey = (segment: string, rules: PlatformPath = nodePath): string =>
  rules.sep === '\\'
    ? segment
        .replace(/:.*/s, '')
        .replace(/[. ]+$/, '')
        .toLowerCase()
    : segment;

const segmentOf = (caseNo: string): string => caseNo.normalize('NFC').trim();

function faultOf(caseNo: string): string | null {
  const segment = segmentOf(caseNo);
  if (/[ .]$/.test(caseNo)) return 'Case number cannot end with a space or period.';
  if (!segment) return 'Case number is required.';
  if (segment === '.' || segment === '..') return 'Case number cannot be a relative storage path.';
  // A tab or line break may have followed the period.
  if (segment.endsWith('.')) return 'Case number cannot end with a space or period.';
  if (segment.length > MAX_NAME_LENGTH || segment.search(UNSTORABLE) >= 0 || DEVICE_NAME.test(segment)) {
    return 'Case number contains characters or a name that Windows cannot store safely.';
  }
  return null;
}
