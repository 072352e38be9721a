/**
 * A custody event is recorded in two phases.
 *
 *   prepare  validates the facts, notes the state of item, case, chain, workspace and user, and hashes the originals.
 *            Writes nothing; returns a token.
 *   commit   checks that none of this has changed, then writes the event and its audit row. The last check and both
 *            inserts share one write-locking transaction without an `await`, so nobody can get in between.
 *
 * A crash leaves both rows or neither, and there is nothing to recover: pending checks live only in memory.
 */

import {
  type EvidenceAccessRow,
  type EvidenceKey,
  evidenceLabel,
} from '../../db/evidence/evidence-lookups.ts';
import type { QelDb } from '../../db/qel-db.ts';
import {
  type CustodyIntegrityException,
  MAX_EXCEPTION_REASON_LENGTH,
} from '../../shared/custody/custody-event.ts';
import {
  type CustodyObservation,
  isCustodyMultiObservation,
  ROLE_NAMES,
} from '../../shared/custody/custody-observation.ts';
import { custodyStateLabel, describeCustodyState } from '../../shared/custody/custody-record-format.ts';
import type {
  CustodyCancelResult,
  CustodyCommitResult,
  CustodyPrepareResult,
} from '../../shared/custody/custody-recording.ts';
import { QelError } from '../../shared/errors.ts';
import { entityRef, mutationResult } from '../../shared/mutation-result.ts';
import { REFRESH_HINTS } from '../../shared/refresh-hints.ts';
import { readId, readRecord, readText } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import { assertFileJobAuthority } from '../../utils/files/index.ts';
import type { Call } from '../access/call.ts';
import type { TokenOwner } from '../files/pending-tokens.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { custodyAssociationIdentity } from '../outputs/originals/custody-integrity-observation.ts';
import {
  HOST_FACTS,
  isBoundedText,
  normalizeCustodyEvent,
  type ValidatedCustodyFacts,
  validateCustodyFacts,
} from './custody-event-policy.ts';
import type { CheckedCustodyMedia, VerifyCustodyMedia } from './custody-media-verifier.ts';
import type { CustodyOperationRegistry, PreparedCheck } from './custody-operation-registry.ts';

/** Everything that must stay as it is from prepare to commit. */
interface Snapshot extends EvidenceKey {
  /**
   * Compared by identity in assertUnchanged: if ensureDb returns another object, the workspace
   * counts as changed.
   */
  readonly db: QelDb;
  readonly evidenceRoot: string;
  readonly row: EvidenceAccessRow;
  /**
   * Pins the end of the item's custody chain. Any other id at commit time means that someone
   * recorded an event in between.
   */
  readonly latestEventId: number | null;
  readonly actor: string;
  readonly role: string;
}

/**
 * What the registry keeps behind the token. The client gets only the token and a shortened view of
 * the check, so it can't alter facts or results between the phases.
 */
export interface PreparedCustodyEvent extends Snapshot, PreparedCheck {
  readonly facts: ValidatedCustodyFacts;
  readonly checked: CheckedCustodyMedia;
}

/**
 * Unchecked input from the client. Fields go through a reader or an explicit test before they are
 * used.
 */
type Payload = Readonly<Record<string, unknown>>;

export interface CustodyProtocol {
  prepare(payload: Payload, call: Call): Promise<CustodyPrepareResult>;
  commit(payload: Payload, call: Call): Promise<CustodyCommitResult>;
  cancel(payload: Payload, call: Call): Promise<CustodyCancelResult>;
}

interface Needs extends Pick<IpcHandlerContext, 'caseDb' | 'dataDir' | 'settings'> {
  /**
   * The only place where prepared events wait. The protocol itself holds no pending state.
   */
  readonly registry: CustodyOperationRegistry<PreparedCustodyEvent, CustodyCommitResult>;
  readonly verifyCustodyMedia: VerifyCustodyMedia;
}

const ARCHIVED = 'Archived cases are read-only. Restore the case before recording custody.';

const invalidRequest = (message: string) => new QelError('CUSTODY_INVALID_REQUEST', message);
const identityChanged = (message: string) => new QelError('CUSTODY_IDENTITY_CHANGED', message);

/**
 * Prepare takes a snapshot, verifies the media and parks both in the registry; commit takes them
 * out and appends the event. Between these steps assertUnchanged compares the snapshot with the
 * present: before and after the media check, then before and inside the write transaction. Each
 * await opens a gap in which user, workspace or item may change, so a new await before a write
 * needs another comparison after it.
 */
export function createCustodyProtocol({
  caseDb,
  dataDir,
  settings,
  registry,
  verifyCustodyMedia,
}: Needs): CustodyProtocol {
  // Has no await, so within this process its parts belong to the same moment.
  function takeSnapshot(key: EvidenceKey, actor: string, role: string): Snapshot {
    const db = caseDb.ensureDb();
    db.assertCaseWritable(key.caseId, ARCHIVED);
    const row = db.getCustodyEvidenceRow(key);
    if (!row) throw invalidRequest('Evidence not found for this case.');
    const evidenceRoot = settings.getConfiguredEvidenceRoot();
    const latestEventId = db.getLatestCustodyEventId(row.id);
    return { ...key, db, evidenceRoot, row, latestEventId, actor, role };
  }

  /** An event continues the state that its user has seen, and can't be taken back. */
  function assertLatestEvent({ caseId, evidenceId }: EvidenceKey, seenEventId: unknown): void {
    const db = caseDb.ensureDb();
    // A strict comparison without conversion: a client that saw event 7 is refused once the latest
    // is 9, and a missing id, being undefined, doesn't pass for null.
    if (db.getLatestCustodyEventId(evidenceId) === seenEventId) return;
    const latest = db.getLatestCustodyEvent(evidenceId);
    const { custodian } = latest ? describeCustodyState(latest) : { custodian: '' };
    // The custodian is added only if there is one: label L with custodian C reads “L, C”, and
    // without a custodian just “L”.
    const state = `${custodyStateLabel(latest?.resultingState ?? '')}${custodian && `, ${custodian}`}`;
    // The callback picks out the audit row of the latest event by the custodyEventId that
    // appendEvent puts in its metadata.
    throw db.changedMeanwhile(
      caseId,
      `The item's custody is now “${state}”`,
      ({ meta }) => meta.custodyEventId === latest?.id,
    );
  }

  // Throws at the first difference. The media part is optional because prepare calls this once
  // before the files have been verified.
  function assertUnchanged(
    before: Snapshot & { readonly checked?: CheckedCustodyMedia },
    call: Call,
    signal: AbortSignal,
  ): void {
    if (signal.aborted)
      throw new QelError('CUSTODY_OPERATION_CANCELED', 'The custody operation was canceled.');
    // The authority of a running file job comes first; without one, the call must still be
    // current.
    const { actor, session } = assertFileJobAuthority() ?? call.assertCurrent();
    // A missing session gives an undefined role, which never equals the stored string, so it is
    // refused too.
    if (actor !== before.actor || session?.role !== before.role) {
      throw identityChanged('The custody authority changed. Prepare the event again.');
    }
    const db = caseDb.ensureDb();
    // Tested before the row is read, so that an item of one database is never compared with an
    // item of another.
    if (db !== before.db || settings.getConfiguredEvidenceRoot() !== before.evidenceRoot) {
      throw identityChanged('The custody workspace changed. Reload the item.');
    }
    db.assertCaseWritable(before.caseId, ARCHIVED);
    const row = db.getCustodyEvidenceRow(before);
    // The case number is compared as well, because the audit row stores it with the event.
    const isSameItem =
      custodyAssociationIdentity(row) === custodyAssociationIdentity(before.row) &&
      row?.case_no === before.row.case_no;
    if (!isSameItem) throw identityChanged('The custody evidence changed. Prepare the event again.');
    // Here the expected id is the one from the snapshot, not one sent by the client.
    assertLatestEvent(before, before.latestEventId);
    before.checked?.assertCurrent();
  }

  return Object.freeze({
    async prepare(payload, call) {
      assertOnlyKeys(payload, ['caseId', 'evidenceId', 'requestId', 'facts', 'expected']);
      const owner = ownerOf(call);
      const key = { caseId: requireId(payload.caseId), evidenceId: requireId(payload.evidenceId) };
      // Facts are read before the registry is asked, so malformed ones never take up a pending
      // place.
      const facts = readFacts(payload.facts);
      // Taken outside the callback. The callback's first comparison then also covers what changed
      // while the registry and the revalidation were at work.
      const snapshot = takeSnapshot(key, call.actor, owner.session.role);
      // Optional: a client that sends what it has seen is refused here, before any hashing.
      // Without it, the chain is pinned only from the snapshot onwards.
      if ('expected' in payload) assertLatestEvent(key, readRecord(payload.expected).latestEventId);

      const { operationToken, value } = await registry.prepare(owner, payload.requestId, async (run) => {
        // Revalidation is awaited first and the comparison follows without an await, so it judges
        // the state that revalidation left behind.
        await call.revalidate();
        assertUnchanged(snapshot, call, run.signal);
        const checked = await verifyCustodyMedia({
          db: snapshot.db,
          evidenceRow: snapshot.row,
          dataRoot: dataDir,
          ...run,
        });
        // Readers ignore an observation that fails this test, and an event can't be corrected afterwards.
        if (!isCustodyMultiObservation(checked.observation)) {
          throw new QelError(
            'CUSTODY_INVALID_VERIFICATION',
            'Custody verification did not return a complete server observation.',
          );
        }
        // Case 3 and item 12 give “3:12”, the key under which the registry queues commits. It must
        // identify the item alone; with the user in it, two users could commit the same item side
        // by side.
        const prepared = { ...snapshot, facts, checked, itemKey: `${key.caseId}:${key.evidenceId}` };
        // Verification may have taken long, so authority and snapshot are tested again, now
        // including the verified media.
        await call.revalidate();
        assertUnchanged(prepared, call, run.signal);
        // Follows the comparison directly, so a finding is noted only for an item that is still
        // the one that was checked.
        recordFailedCheck(prepared);
        return prepared;
      });
      return prepareResult(operationToken, value.checked.observation);
    },

    async commit(payload, call) {
      assertOnlyKeys(payload, ['operationToken', 'exceptionReason', 'acknowledgeException']);
      const owner = ownerOf(call);
      // The callback runs when the item's turn comes, which may be well after the call.
      return registry.commit(owner, readText(payload.operationToken), async (prepared, signal) => {
        // Whether a reason is needed depends on the stored observation. As the commit uses the
        // token up, a missing reason means preparing the event again.
        const reason = readExceptionReason(payload, prepared.checked.observation.requiresException);
        await call.revalidate();
        assertUnchanged(prepared, call, signal); // The prepared database may be closed by now.
        return prepared.db.runDurableTransaction(() => {
          // Throwing here leaves the transaction before appendEvent has written anything.
          assertUnchanged(prepared, call, signal); // Another process may have written before we got the lock.
          const { userId } = owner.session;
          const exception =
            reason === null
              ? null
              : ({
                  reason,
                  acknowledged: true,
                  actor: prepared.actor,
                  userId,
                  recordedAt: isoNow(),
                } as const);
          return appendEvent(prepared, exception);
        });
      });
    },

    async cancel(payload, call) {
      assertOnlyKeys(payload, ['operationToken', 'requestId']);
      const owner = ownerOf(call);
      // Both keys are permitted, but exactly one must be there: an empty payload has 0, one with
      // both has 2, and either is refused.
      if (Object.keys(payload).length !== 1)
        throw invalidRequest('Cancel one custody token or request identity.');
      const selection =
        'requestId' in payload
          ? { requestId: readText(payload.requestId) }
          : { operationToken: readText(payload.operationToken) };
      return registry.cancel(owner, selection);
    },
  } satisfies CustodyProtocol);
}

/**
 * Refuses extra keys only. An empty payload passes, so missing fields are left to the readers.
 */
function assertOnlyKeys(payload: Payload, permitted: readonly string[]): void {
  if (Object.keys(payload).every((key) => permitted.includes(key))) return;
  throw invalidRequest('Custody requests must contain only the permitted facts or operation token.');
}

/**
 * Narrows the call's optional session, so that the code after it can rely on a role and a user id.
 */
function ownerOf({ request: { window, frame }, session }: Call): TokenOwner {
  if (session) return { window, frame, session };
  throw new QelError(
    'FILE_JOB_AUTHORITY_REQUIRED',
    'Fresh authorization is required for custody operations.',
  );
}

function requireId(value: unknown): number {
  // The type test keeps out numeric strings: 12 can pass, “12” can't.
  if (typeof value === 'number' && readId(value)) return value;
  throw invalidRequest('Invalid custody case or evidence identity.');
}

function readFacts(given: unknown): ValidatedCustodyFacts {
  // Presence is enough for a refusal, even with an undefined value, so a client can't claim an
  // actor or state and have it quietly dropped.
  if (HOST_FACTS.some((key) => Object.hasOwn(readRecord(given), key))) {
    throw invalidRequest('Custody actor and resulting state are owned by QEL.');
  }
  const facts = validateCustodyFacts(given);
  normalizeCustodyEvent(facts); // Refuses a missing custodian or location now, before any file is hashed.
  return facts;
}

/** Returns null for a check that passed. */
function readExceptionReason(payload: Payload, isRequired: boolean): string | null {
  // A passed check must come without exception fields. Sending either is an error, so no event
  // carries an exception that its check didn't call for.
  if (!isRequired) {
    if (!('exceptionReason' in payload || 'acknowledgeException' in payload)) return null;
    throw invalidRequest('This custody check does not require an exception acknowledgment.');
  }
  const { exceptionReason: given, acknowledgeException } = payload;
  // The length limit applies to the text as given, before trimming. Blank text trims to an empty
  // string and fails the next test like a missing reason.
  const reason = isBoundedText(given, MAX_EXCEPTION_REASON_LENGTH) && given.trim();
  // Only the boolean true counts as acknowledgment, not “true” or 1.
  if (reason && acknowledgeException === true) return reason;
  throw new QelError(
    'CUSTODY_EXCEPTION_REQUIRED',
    'A reason and explicit acknowledgment are required to record this custody exception.',
  );
}

/** A digital item's file that is gone or changed is noted at once: the user may not record the event after all. */
function recordFailedCheck({ db, caseId, evidenceId, row, actor, checked }: PreparedCustodyEvent): void {
  // Only the first observation concerns the item's own file; with no observation or a blank path
  // there is nothing to note.
  const [primary] = checked.observation.observations;
  const path = row.path?.trim();
  if (!primary || !path) return;
  const key = { caseId, evidenceId };
  // A missing file is noted whatever the comparison says. A mismatch needs both an observed hash
  // and a stored one, so an item without a stored hash gets no note.
  if (primary.readOutcome === 'missing') db.recordMissingOriginal(key, path, actor);
  else if (primary.comparison === 'mismatch' && primary.observedHash && row.sha256_hash) {
    db.recordEvidenceHash(key, { path, hash: primary.observedHash }, actor);
  }
}

/**
 * Drops the baseline origin and the observed size from what the client sees. Names are assigned by
 * position, so the observations must keep the order of ROLE_NAMES.
 */
const prepareResult = (
  operationToken: string,
  { requiresException, observations, startedAt, completedAt }: CustodyObservation,
): CustodyPrepareResult => ({
  operationToken,
  requiresException,
  results: observations.map(({ baselineOrigin: _origin, observedSize: _size, ...shown }, index) => ({
    ...shown,
    displayName: ROLE_NAMES[index] ?? '',
  })),
  checkedInterval: { startedAt, completedAt },
  summary: requiresException
    ? 'Some current originals could not be verified. Recording requires a reason and acknowledgment.'
    : 'Current originals checked for this custody event.',
});

/** Call it inside the transaction. */
function appendEvent(
  { db, caseId, evidenceId, row, actor, facts, checked }: PreparedCustodyEvent,
  integrityException: CustodyIntegrityException | null,
): CustodyCommitResult {
  // Read under the write lock, just after assertUnchanged, so this is the very event whose id the
  // snapshot pinned.
  const previous = db.getLatestCustodyEvent(evidenceId);
  // readFacts made the same call only to refuse bad facts early. This one also gets the previous
  // event and the actor, and its result is what is stored.
  const { details, ...event } = normalizeCustodyEvent(facts, previous, actor);
  const integrity = checked.observation;
  // Readers accept the observation only if the event and its audit row hold exactly the same values.
  const proof = { integrity, ...(integrityException && { integrityException }) };
  // The first observation's hash stands for the event; null if there is no observation or no hash
  // was read.
  const verifiedHash = integrity.observations[0]?.observedHash ?? null;
  const { subType, notes } = facts;
  // The event goes in first because the audit row needs its id. The proof is spread last, so no
  // detail of the same name can replace it.
  const custodyEventId = db.addCustodyEvent(evidenceId, {
    ...event,
    subType,
    actor,
    notes,
    verifiedHash,
    details: { ...details, ...proof },
  });
  // Runs in the same transaction as the event, so a failure here takes the event back too.
  db.addLog({
    level: 'Audit',
    category: 'Custody',
    caseId,
    actor,
    message: `Custody event [${event.eventType}] recorded: ${evidenceLabel(row)}`,
    meta: {
      evidenceId,
      custodyEventId,
      eventType: event.eventType,
      priorState: details.priorState,
      resultingState: event.resultingState,
      fromCustodian: details.fromCustodian,
      toCustodian: event.toCustodian,
      fromLocation: details.fromLocation,
      toLocation: event.toLocation,
      caseNo: row.case_no,
      verifiedHash,
      ...proof,
      // Where the timeline and its PDF look for a row's summary.
      ...(integrityException && { reason: integrityException.reason }),
      observationSchema: 'custody_multi_v2',
    },
  });
  // The warning is null for a passed check, since the expression then yields the null exception
  // itself.
  return mutationResult({
    created: [entityRef('custodyEvent', custodyEventId, { caseId, evidenceId })],
    refreshHints: REFRESH_HINTS.evidence,
    custodyEventId,
    integrity,
    integrityWarning:
      integrityException && 'Custody event recorded with an acknowledged verification exception.',
  });
}
