/*
 * Reduces mutation results, settings and arbitrary values to small plain data for the log.
 * `summarizeMutation` cuts its own lists, whereas `summarizeSettingsForTrace` only picks fields,
 * so its result still has to go through `compactTraceValue` to be limited in depth and length.
 * Nothing here changes its input.
 */
import type { EntityRef, MutationResult } from '../shared/mutation-result.ts';
import { readList, readRecord } from '../shared/values/read.ts';

const MAX_DEPTH = 2;
const MAX_TEXT = 180;
const MAX_ENTRIES = 8;
const MAX_MEMBERS = 12;

/** Truncates a value to fit a short diagnostic row. */
export function compactTraceValue(value: unknown, depth = 0): unknown {
  // Checked before the type, so even a number is replaced at depth 3: `{ a: { b: { c: 1 } } }`
  // becomes `{ a: { b: { c: '[max-depth]' } } }`. This also ends the recursion for an object that
  // contains itself.
  if (depth > MAX_DEPTH) return '[max-depth]';
  if (value == null) return null;
  if (typeof value === 'number' || typeof value === 'boolean') return value;
  if (Array.isArray(value)) {
    const entries = value.slice(0, MAX_ENTRIES).map((entry) => compactTraceValue(entry, depth + 1));
    // Ten entries give eight and then `+2 more`, so a cut list has nine elements.
    return value.length > MAX_ENTRIES ? [...entries, `+${value.length - MAX_ENTRIES} more`] : entries;
  }
  // Only own enumerable members count, so a `Date` comes out as `{}`.
  if (typeof value === 'object') {
    const members = Object.entries(value);
    const kept = members
      .slice(0, MAX_MEMBERS)
      .map(([name, member]) => [name, compactTraceValue(member, depth + 1)]);
    if (members.length > MAX_MEMBERS) kept.push(['__truncated', `+${members.length - MAX_MEMBERS} more`]);
    return Object.fromEntries(kept);
  }
  const text = String(value);
  // The dots count towards the limit: 200 characters become 177 and three dots, 180 in all.
  return text.length > MAX_TEXT ? `${text.slice(0, MAX_TEXT - 3)}...` : text;
}

/** How a change ended, for the log. */
export const summarizeMutation = (result: MutationResult) => ({
  ok: result.ok,
  canceled: result.canceled === true,
  reason: result.reason ?? '',
  refreshHints: result.refreshHints,
  created: summarizeEntityRefs(result.created),
  updated: summarizeEntityRefs(result.updated),
  removed: summarizeEntityRefs(result.removed),
  skippedCount: result.skipped.length,
  blockedCount: result.blocked.length,
  warningCodes: result.warnings
    .map(({ code, message }) => code || message)
    .filter(Boolean)
    .slice(0, MAX_ENTRIES),
});

/**
 * Cuts without leaving a mark: 20 references give 8, and nothing tells that 12 are gone. `fields`
 * is left out unless it is a list, while a missing `caseId` becomes null.
 */
const summarizeEntityRefs = (refs: readonly EntityRef[]) =>
  refs.slice(0, MAX_ENTRIES).map(({ entity, id, caseId, fields }) => ({
    entity,
    id,
    caseId: caseId ?? null,
    ...(Array.isArray(fields) ? { fields: fields.slice(0, MAX_ENTRIES) } : {}),
  }));

/** The log's summary of a setting's new value, before truncation. The value is untrusted. */
export function summarizeSettingsForTrace(key: string, value: unknown): unknown {
  const given = readRecord(value);
  switch (key) {
    case 'storage':
      // `!== false` marks the switches that count as on when absent, `Boolean` those that count as
      // off. An empty `storage` value therefore shows `includeManifest: true` and `autoArchive:
      // false`.
      return {
        evidenceRoot: given.evidenceRoot || '',
        useCustomEvidenceRoot: Boolean(given.useCustomEvidenceRoot),
        maxFileSize: given.maxFileSize || '',
        includeManifest: given.includeManifest !== false,
        autoArchive: Boolean(given.autoArchive),
      };
    case 'file_naming':
      return {
        defaultLocation: given.defaultLocation || '',
        defaultInitials: given.defaultInitials || '',
        dateFormat: given.dateFormat || '',
        separator: given.separator || '',
        includeTime: given.includeTime !== false,
        autoSequence: Boolean(given.autoSequence),
        autoFolders: given.autoFolders !== false,
        lockAfterIntake: given.lockAfterIntake !== false,
        joinLocationCase: Boolean(given.joinLocationCase),
        templateOrder: readList(given.templateOrder),
      };
    case 'case_numbering':
      // Zero counts as absent here, so a `nextSeq` of 0 is shown as 1.
      return {
        prefix: given.prefix || '',
        yearFormat: given.yearFormat || '',
        digits: given.digits || 0,
        separator: given.separator || '',
        resetOnYear: given.resetOnYear !== false,
        nextSeq: given.nextSeq || 1,
      };
    case 'users': {
      const users = readList(value);
      // `count` covers the whole list, the sample at most five. `pickUser` copies four named
      // fields, so whatever else an entry holds stays out of the log.
      return { count: users.length, sample: users.slice(0, 5).map(pickUser) };
    }
    case 'investigators': {
      const investigators = readList(value);
      return { count: investigators.length, sample: investigators.slice(0, 8) };
    }
    case 'current_user':
      return { currentUser: value || '' };
    // Other keys pass unchanged and at any size, which is why the caller has to truncate.
    default:
      return value;
  }
}

function pickUser(entry: unknown) {
  const { firstName, lastName, role, initials } = readRecord(entry);
  return {
    firstName: firstName || '',
    lastName: lastName || '',
    role: role || '',
    initials: initials || '',
  };
}
