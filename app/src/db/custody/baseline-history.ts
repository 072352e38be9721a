/** Reads the audit log into baseline histories. A row that can't be understood makes its role unavailable. */
import { createHash, type Hash } from 'node:crypto';
import { isSha256, normalizeSha256 } from '../../shared/values/hash.ts';
import { isId, readList, readRecord } from '../../shared/values/read.ts';
import { isRecordedTime } from '../../shared/values/time.ts';
import { sha256 } from '../cases/embedded-records.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import {
  ATTACHED_MESSAGES,
  agreeOnOneHash,
  authoritative,
  type CustodyBaselineHistory,
  type CustodyBaselineRecord,
  FIRST_OBSERVED_MESSAGES,
  hasVerifiedIntake,
  isMediaRole,
  isOwnedMove,
  LEGACY_RELOCATION_MESSAGE,
  MEDIA_ROLES,
  type MediaRole,
  PRIMARY_INTAKE_MESSAGE,
  pathKey,
  RELOCATION_MESSAGE,
  recordsAt,
} from './baseline-records.ts';

/** For each item, so that one item's endless history can't block the others. */
export const MAX_HISTORY_ROWS = 2048;
/**
 * Counts the metadata in UTF-8 bytes, without the messages. Both limits are inclusive: an item
 * with 2048 rows is still read, and the next row makes both of its roles unavailable.
 */
export const MAX_HISTORY_BYTES = 2 * 1024 * 1024;

interface ItemKey {
  readonly id: number;
  readonly case_id: number;
}

export interface CustodyBaselineHistories {
  /** By evidence id. All rows must belong to one case. */
  readCustodyBaselineHistories(rows: readonly ItemKey[]): Map<number, CustodyBaselineHistory>;
  readCustodyBaselineHistory(row: ItemKey): CustodyBaselineHistory;
}

type Meta = Readonly<Record<string, unknown>>;

interface AuditRow {
  readonly id: number;
  readonly message: string;
  /**
   * The metadata as stored, or '' for a row without any, which then fails to parse.
   */
  readonly text: string;
}

/** An audit row with what every item needs of it, computed once. */
interface MeasuredRow extends AuditRow {
  readonly bytes: number;
  readonly digest: string;
}

/** One item's history while it is being read. */
interface Reading {
  readonly item: ItemKey;
  readonly records: Record<MediaRole, CustodyBaselineRecord[]>;
  readonly unavailable: Set<MediaRole>;
  /**
   * Fed row by row in id order. It can be digested only once, so a reading must be finished only
   * once.
   */
  readonly relevant: Hash;
  primaryIntakeHash: string | null;
  rowCount: number;
  byteCount: number;
}

/**
 * The key type is open so that a raw metadata value can be looked up as it is: the string "5"
 * doesn't find item 5.
 */
type Readings = ReadonlyMap<unknown, Reading>;

/**
 * These go into the SQL as literal text and as GLOB patterns, so a prefix must contain neither
 * quotes nor the wildcards *, ? and [.
 */
const PREFIXES = [ATTACHED_MESSAGES, FIRST_OBSERVED_MESSAGES].flatMap((messages) => Object.values(messages));

/** The database leaves out rows that name exactly one other item, so they are never parsed here. */
const HISTORY_ROWS = `
  SELECT id, message, coalesce(meta_json, '') AS text FROM logs
  WHERE case_id = :caseId AND level = 'Audit' AND (
    category = 'Storage' AND message IN ('${RELOCATION_MESSAGE}', '${LEGACY_RELOCATION_MESSAGE}')
    OR category = 'Custody' AND (${PREFIXES.map((prefix) => `message GLOB '${prefix}*'`).join(' OR ')})
      AND NOT CASE WHEN json_valid(meta_json) THEN (
        SELECT count(*) = 1 AND total(
          member.type = 'integer' AND member.value BETWEEN 1 AND ${Number.MAX_SAFE_INTEGER}
          AND member.value NOT IN (SELECT value FROM json_each(:ids)))
        FROM json_each(meta_json) AS member WHERE member.key = 'evidenceId'
      ) ELSE 0 END)
  ORDER BY id`;

const PRIMARY_INTAKES = `
  SELECT meta_json FROM logs
  WHERE case_id = :caseId AND level = 'Audit' AND category = 'Intake' AND message = '${PRIMARY_INTAKE_MESSAGE}'
    AND json_valid(meta_json)
    AND json_extract(meta_json, '$.evidenceId') IN (SELECT value FROM json_each(:ids))
  ORDER BY id`;

export function createCustodyBaselineHistories({ db }: Pick<CaseUnit, 'db'>): CustodyBaselineHistories {
  type Items = { caseId: number; ids: string };
  const historyRows = db.prepare<Items, AuditRow>(HISTORY_ROWS);
  const primaryIntakes = db.prepare<Items, string>(PRIMARY_INTAKES).pluck();

  // Fills the given readings in place. The history rows must come in id order, because a
  // relocation refers to records that earlier rows have added.
  function read(caseId: number, all: readonly Reading[]): void {
    const readings: Readings = new Map(all.map((reading) => [reading.item.id, reading]));
    // The map keeps one reading per id, so a repeated item shows as a smaller size: ids 4 and 4
    // give a size of 1 for 2 readings. Without this check the first of them would stay empty and
    // look like an item without history.
    if (readings.size < all.length || all.some(({ item }) => !isId(item.id) || item.case_id !== caseId)) {
      throw new TypeError('Custody history requires one case and unique evidence identities.');
    }
    // One JSON array holds all the ids, so the same prepared statement serves any number of items.
    const items = { caseId, ids: JSON.stringify([...readings.keys()]) };
    for (const row of historyRows.iterate(items)) {
      readRow(readings, { ...row, bytes: Buffer.byteLength(row.text), digest: sha256(row.text) });
    }
    // The rows come in id order, so the last verified intake of an item wins. One that isn't
    // verified leaves the earlier hash in place. These rows don't count against the limits.
    for (const text of primaryIntakes.iterate(items)) {
      const meta = readRecord(JSON.parse(text));
      const reading = readings.get(meta.evidenceId);
      if (reading && hasVerifiedIntake(meta)) reading.primaryIntakeHash = normalizeSha256(meta.sha256);
    }
  }

  return {
    readCustodyBaselineHistories(rows) {
      const readings = rows.map(beginReading);
      // An empty list has no case to ask about; it runs no query and gives an empty map.
      if (rows[0]) read(rows[0].case_id, readings);
      return new Map(readings.map((reading) => [reading.item.id, finishReading(reading)]));
    },

    readCustodyBaselineHistory(row) {
      const reading = beginReading(row);
      read(row.case_id, [reading]);
      return finishReading(reading);
    },
  };
}

const beginReading = (item: ItemKey): Reading => ({
  item,
  records: { photo: [], attachment: [] },
  unavailable: new Set(),
  relevant: createHash('sha256'),
  primaryIntakeHash: null,
  rowCount: 0,
  byteCount: 0,
});

function finishReading(reading: Reading): CustodyBaselineHistory {
  const { records, unavailable, relevant, primaryIntakeHash } = reading;
  // The identity covers more than the rows: it also differs when another role is unavailable or
  // when a limit was exceeded, which is what `bounded` tells.
  const state = {
    relevant: relevant.digest('hex'),
    unavailable: [...unavailable],
    bounded: isBounded(reading),
  };
  return { records, unavailable, primaryIntakeHash, identity: sha256(JSON.stringify(state)) };
}

const isBounded = ({ rowCount, byteCount }: Reading) =>
  rowCount > MAX_HISTORY_ROWS || byteCount > MAX_HISTORY_BYTES;

/**
 * Without a role, both are marked. Nothing takes a mark away again, so one bad row is enough for
 * the whole reading.
 */
function markUnavailable({ unavailable }: Reading, role?: MediaRole): void {
  for (const each of role ? [role] : MEDIA_ROLES) unavailable.add(each);
}

/** Counts the row against the item's limits, and returns whether it is within them. */
function charge(reading: Reading, row: MeasuredRow): boolean {
  reading.rowCount += 1;
  reading.byteCount += row.bytes;
  if (isBounded(reading)) markUnavailable(reading);
  return !isBounded(reading);
}

/** Makes the row part of the history's identity. */
function note({ relevant }: Reading, row: MeasuredRow, kind: MediaRole | 'relocation' | null): void {
  // The row's id, its kind and the digest of its metadata go in, one JSON line for each call, so
  // that neighbouring entries can't run together.
  relevant.update(`${JSON.stringify([row.id, kind, row.digest])}\n`);
}

function parseMeta(text: string): Meta | null {
  try {
    return readRecord(JSON.parse(text));
  } catch {
    return null;
  }
}

/**
 * Sends a row to the items it concerns. A row with a media role and a readable evidence id touches
 * one item, a relocation those that its edges name, and a row that can't be assigned touches all
 * of them.
 */
function readRow(readings: Readings, row: MeasuredRow): void {
  const roleIn = (prefixes: Readonly<Record<MediaRole, string>>) =>
    MEDIA_ROLES.find((role) => row.message.startsWith(prefixes[role]));
  // Kept apart from `role` because it also decides below which of the two parsers reads the
  // metadata.
  const observedRole = roleIn(FIRST_OBSERVED_MESSAGES);
  const role = observedRole ?? roleIn(ATTACHED_MESSAGES);
  const meta = parseMeta(row.text);

  // The query admits only the relocation messages and the four prefixes, so a row without a role
  // is a relocation.
  if (meta && !role) {
    if ('custodyMediaRelocations' in meta) readRelocation(readings, row, meta.custodyMediaRelocations);
  } else if (meta && role && isId(meta.evidenceId)) {
    const reading = readings.get(meta.evidenceId);
    if (!reading || !charge(reading, row)) return;
    // Noted before it is parsed, so that a malformed row changes the identity too.
    note(reading, row, role);
    const isUnderstood =
      meta.mediaType === role &&
      pathKey(meta.filePath) !== '' &&
      (observedRole ? addObservation : addAttached)(reading.records[role], row.id, meta);
    // Only this role is lost. A malformed photo row leaves the item's attachment history usable.
    if (!isUnderstood) markUnavailable(reading, role);
  } else {
    // The row could be about any item.
    for (const reading of readings.values()) {
      if (!charge(reading, row)) continue;
      markUnavailable(reading, role);
      note(reading, row, role ?? null);
    }
  }
}

/** Whether the metadata of a first-observed row is complete. */
export function isFirstObservedObservation(meta: Meta, role: unknown): boolean {
  // A file of 0 bytes is accepted, but a reason of nothing but blanks is not.
  const { baselineOrigin, mediaType, sizeBytes, observedAt, reason } = meta;
  return (
    baselineOrigin === 'first_observed' &&
    mediaType === role &&
    isSha256(meta.sha256) &&
    (sizeBytes === 0 || isId(sizeBytes)) &&
    isRecordedTime(observedAt) &&
    typeof reason === 'string' &&
    reason.trim() !== ''
  );
}

/** Returns false for a malformed row. */
function addObservation(records: CustodyBaselineRecord[], auditId: number, meta: Meta): boolean {
  // Passing the row's own media type makes that comparison trivial here; `readRow` has already
  // matched it against the role in the message.
  if (!isFirstObservedObservation(meta, meta.mediaType)) return false;
  records.push({
    auditId,
    path: pathKey(meta.filePath),
    hash: String(meta.sha256),
    origin: 'first_observed',
  });
  return true;
}

/** Adds the attached version and the one that it replaced. Returns false if either is malformed. */
function addAttached(records: CustodyBaselineRecord[], auditId: number, meta: Meta): boolean {
  // A null hash is kept as a version without a recorded hash, while a missing or otherwise typed
  // one is refused, as is a path that isn't absolute.
  function add(filePath: unknown, hash: unknown, origin?: Pick<CustodyBaselineRecord, 'origin'>): boolean {
    const path = pathKey(filePath);
    if (!path || (hash !== null && typeof hash !== 'string')) return false;
    records.push({ auditId, path, hash, ...origin });
    return true;
  }
  const origin = hasVerifiedIntake(meta) ? 'verified_intake' : 'recorded_origin_unknown';
  // An absent hash becomes null here, so an attached file without one still gets its record.
  const isAdded = add(meta.filePath, meta.sha256 ?? null, { origin });
  const namesPrevious = meta.retainedPrevious === true && meta.previousFilePath && 'previousSha256' in meta;
  // The previous version is added even if the attached one was malformed, since `isAdded` is
  // looked at last.
  return (!namesPrevious || add(meta.previousFilePath, meta.previousSha256)) && isAdded;
}

function readRelocation(readings: Readings, row: MeasuredRow, given: unknown): void {
  const edges = readList(given).map(readRecord);
  const isEdgeList = edges.length === 1 || edges.length === 2;
  const namesItems = isEdgeList && edges.every(({ evidenceId }) => Number.isSafeInteger(evidenceId));
  // A set, because both edges may name the same item, and the row must be charged to it once. Ids
  // that weren't asked for drop out. If one id is unreadable, the row could concern any item, so
  // all are affected.
  const affected = namesItems
    ? new Set(edges.flatMap(({ evidenceId }) => readings.get(evidenceId) ?? []))
    : readings.values();

  for (const reading of affected) {
    if (!charge(reading, row)) continue;
    if (!isEdgeList) {
      markUnavailable(reading);
      continue;
    }
    // Applied in their order, so a second edge can start at the path where the first one ended.
    for (const edge of edges) {
      if (edge.evidenceId === reading.item.id) applyEdge(reading, row, edge);
      else if (!Number.isSafeInteger(edge.evidenceId)) markUnavailable(reading);
    }
  }
}

/**
 * Copies a record to the path that its file was moved to. If row 10 attached a file at A and row
 * 20 moves it to B, the edge names row 10, and the record of row 10 then stands at both A and B.
 */
function applyEdge(reading: Reading, row: MeasuredRow, edge: Meta): void {
  const { version, caseId, role, attachmentAuditId, fromPath, toPath } = edge;
  note(reading, row, 'relocation');
  const isValid =
    Object.keys(edge).length === 7 &&
    version === 1 &&
    caseId === reading.item.case_id &&
    isMediaRole(role) &&
    isId(attachmentAuditId) &&
    attachmentAuditId < row.id &&
    isOwnedMove(fromPath, toPath, reading.item.id);
  // Both roles are marked, as the role in a malformed edge can't be relied on either.
  if (!isValid) {
    markUnavailable(reading);
    return;
  }

  const records = reading.records[role];
  const atSource = recordsAt(records, fromPath);
  const originals = atSource.filter(({ auditId }) => auditId === attachmentAuditId);
  // The named row must have a record at the source, and the records that count there must share
  // one valid hash. Otherwise it is unclear which content was moved.
  if (!originals.length || !agreeOnOneHash(authoritative(atSource))) {
    markUnavailable(reading, role);
    return;
  }
  for (const original of originals) {
    // An edge that is logged twice must not add the same record twice. The copy keeps its audit
    // id, hash and origin, so a later move from the new path can name the same row.
    const isCarried = recordsAt(records, toPath).some(
      ({ auditId, hash, origin }) =>
        auditId === original.auditId && hash === original.hash && origin === original.origin,
    );
    if (!isCarried) records.push({ ...original, path: pathKey(toPath) });
  }
}
