import { randomUUID } from 'node:crypto';
import { lstatSync, realpathSync } from 'node:fs';
import { isAbsolute } from 'node:path';
import type { EvidenceRow } from '../../../db/evidence/evidence-statements.ts';
import { type CustodyObservationV1, findingOf } from '../../../shared/custody/custody-observation.ts';
import {
  createIntegrityResult,
  custodyObservationFromResult,
  custodyScalarFromResult,
  type IntegrityFacts,
} from '../../../shared/custody/integrity-result.ts';
import { codeOf, QelError } from '../../../shared/errors.ts';
import { normalizeSha256 } from '../../../shared/values/hash.ts';
import { readRecord } from '../../../shared/values/read.ts';
import { isoNow } from '../../../shared/values/time.ts';
import { BLOCKED_FILE, stampOf } from '../../../utils/files/index.ts';

const ASSOCIATED_COLUMNS = [
  'id',
  'case_id',
  'item_type',
  'path',
  'sha256_hash',
  'created_at',
  'stored_name',
  'original_name',
  'image_path',
  'image_hash',
  'attachment_path',
  'attachment_hash',
];

/** A text that changes whenever the item is renamed or gets another original or baseline. */
export const custodyAssociationIdentity = (row: EvidenceRow | null | undefined): string =>
  JSON.stringify(ASSOCIATED_COLUMNS.map((column) => readRecord(row)[column] ?? null));

type HashFile = (path: string) => Promise<string>;

export interface PrimaryObservation {
  readonly integrity: CustodyObservationV1;
  readonly verifiedHash: string | null;
  /** Throws if the file is no longer as it was observed. Call it right before recording the event. */
  recheckIdentity(): void;
}

interface PrimaryRead {
  readonly read: NonNullable<IntegrityFacts['read']>;
  recheckIdentity(): void;
}

/**
 * Checks an item's primary file only. A missing or unreadable file is an outcome, not an error. Only tests call this;
 * before a custody event, `custody-media-verifier.ts` checks the originals.
 */
export async function observeCustodyPrimary(
  row: EvidenceRow | undefined,
  hashFile: HashFile,
): Promise<PrimaryObservation> {
  if (!row) throw identityChanged();
  const startedAt = isoNow();
  const { read, recheckIdentity } = row.path ? await readPrimary(row.path, hashFile) : withoutFile(row);
  const operationId = `custody-${randomUUID()}`;
  const result = createIntegrityResult({
    operationId,
    identity: { caseId: row.case_id, itemId: row.id, role: 'primary', sourceLocator: row.path || null },
    baseline: { hash: row.sha256_hash },
    applicable: read.outcome !== 'not_applicable',
    read: { ...read, startedAt, completedAt: isoNow() },
  });
  const media = { attachment: row.attachment_path, photo: row.image_path };
  return {
    integrity: {
      version: 1,
      operationId,
      scope: 'primary_only',
      observations: [custodyObservationFromResult(result)],
      uncheckedRoles: (['attachment', 'photo'] as const).filter((role) => media[role]),
    },
    verifiedHash: custodyScalarFromResult(result),
    recheckIdentity,
  };
}

const withoutFile = (row: EvidenceRow): PrimaryRead => ({
  read:
    row.item_type === 'physical'
      ? { outcome: 'not_applicable', reasonCode: 'no_primary_file' }
      : { outcome: 'missing', reasonCode: 'primary_path_missing' },
  recheckIdentity() {},
});

async function readPrimary(path: string, hashFile: HashFile): Promise<PrimaryRead> {
  if (!isAbsolute(path)) throw identityChanged();
  let seen: ReturnType<typeof inspect> | undefined;
  let answered: string;
  const recheckIdentity = () => assertIdentity(path, seen?.identity ?? null);
  try {
    seen = inspect(path);
    answered = await hashFile(path);
  } catch (error) {
    const outcome = outcomeOf(error);
    const isComparable = seen !== undefined || outcome === 'missing';
    return {
      read: { outcome, size: seen?.size },
      recheckIdentity: isComparable ? recheckIdentity : () => {},
    };
  }
  const hash = normalizeSha256(answered);
  if (!hash) throw new QelError('CUSTODY_CHECK_FAILED', 'QEL could not complete the custody file check.');
  recheckIdentity();
  return { read: { outcome: 'read', hash, size: seen.size }, recheckIdentity };
}

/** Refuses links: through a second name the file could be changed unseen. */
function inspect(path: string) {
  const stats = lstatSync(path, { bigint: true });
  if (!stats.isFile() || stats.nlink !== 1n) throw identityChanged();
  return {
    identity: [realpathSync(path), ...Object.values(stampOf(stats))].join(':'),
    size: Number(stats.size),
  };
}

/** Null expects the file to be missing still. */
function assertIdentity(path: string, expected: string | null): void {
  let identity: string | null = null;
  try {
    identity = inspect(path).identity;
  } catch (error) {
    if (!MISSING.includes(codeOf(error))) throw identityChanged(error);
  }
  if (identity !== expected) throw identityChanged();
}

const identityChanged = (cause?: unknown): QelError =>
  new QelError(
    'CUSTODY_IDENTITY_CHANGED',
    'The custody evidence identity changed during its check. Reload the item and try again.',
    { cause },
  );

const MISSING = ['ENOENT', 'ENOTDIR'];
const UNREADABLE = ['EACCES', 'EPERM', 'EIO', 'EBUSY', BLOCKED_FILE];
/** These end the whole check and say nothing about the file. */
const INTERRUPTED = [
  'ABORT_ERR',
  'FILE_JOB_CANCELED',
  'FILE_JOB_TIMEOUT',
  'UNAUTHENTICATED',
  'UNAUTHORIZED',
  'UNTRUSTED_SENDER',
  'CUSTODY_IDENTITY_CHANGED',
];
const MAX_CAUSES = 8;

/** What the error, or one of its causes, says about the file. Throws the error again if it says nothing. */
function outcomeOf(error: unknown): 'missing' | 'unreadable' {
  const codes: string[] = [];
  for (let link = error; link instanceof Error && codes.length < MAX_CAUSES; link = link.cause) {
    codes.push(link.name === 'AbortError' ? 'ABORT_ERR' : codeOf(link));
  }
  const fileCode = codes.find((code) => MISSING.includes(code) || UNREADABLE.includes(code));
  if (!fileCode || codes.some((code) => INTERRUPTED.includes(code))) throw error;
  return MISSING.includes(fileCode) ? 'missing' : 'unreadable';
}

/** The warning to show after an event was recorded with this observation, or null. */
export function custodyIntegrityWarning({
  observations: [primary],
  uncheckedRoles,
}: CustodyObservationV1): string | null {
  if (primary.comparison === 'match') return null;
  if (primary.comparison === 'not_applicable' && !uncheckedRoles.length) return null;
  const finding = findingOf(primary).replaceAll('_', ' ');
  return `Custody event recorded. Primary file check: ${finding}, at ${primary.completedAt}. Attachment and photo originals were not checked.`;
}
