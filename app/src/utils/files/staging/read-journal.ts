/*
 * Reads a journal from disk and accepts it only in connection with the owner record in the same
 * folder. That record supplies the operation id, which the journal must repeat, and the pointer,
 * which decides whether its phase and bytes are acceptable. Errors on the way also end in null, so
 * callers can't tell a missing journal from a damaged one.
 */
import { createHash } from 'node:crypto';
import { join } from 'node:path';
import { readList, readRecord } from '../../../shared/values/read.ts';
import { INTAKE_KINDS } from '../intake/intake-kinds.ts';
import { readOwner } from './owner-record.ts';
import { readPlainFile } from './read-plain-file.ts';
import type { PublicationJournalRecord, PublicationPhase, PublicationPointer } from './staging-types.ts';

export const JOURNAL_FILE = 'publication.json';
/**
 * The writer refuses at the same limits. Lowering either would make larger journals already on
 * disk unreadable.
 */
export const MAX_JOURNAL_BYTES = 4 * 1024 * 1024;
export const MAX_JOURNAL_ENTRIES = 2048;

/**
 * No phase follows itself, so a journal in the pointer's own phase must match its size and hash.
 */
const NEXT_PHASES: Readonly<Record<PublicationPhase, readonly PublicationPhase[]>> = {
  declared: ['prepared', 'abandoned'],
  prepared: ['published', 'abandoned'],
  published: ['registered'],
  registered: ['complete'],
  complete: [],
  abandoned: [],
};

/**
 * `hasOwn` keeps inherited names such as `toString` from counting as kinds.
 */
export const isIntake = ({ context }: PublicationJournalRecord): boolean =>
  Object.hasOwn(INTAKE_KINDS, context.kind);

/**
 * Returns an operation's journal, or null if it doesn't match the owner record's pointer. After a crash, the journal may
 * be one phase ahead of the pointer: each phase is written only when it holds.
 */
export function inspectIntegrityPublicationJournal(directory: string): PublicationJournalRecord | null {
  try {
    const { id, publication: pointer } = readOwner(directory);
    const bytes = readPlainFile(join(directory, JOURNAL_FILE), MAX_JOURNAL_BYTES);
    if (!bytes || !pointer) return null;
    const record: unknown = JSON.parse(bytes.toString());
    if (!isJournalOf(id, record)) return null;
    // With the pointer at `prepared`, a journal at `published` is accepted without a hash match,
    // but one at `registered` is two steps ahead and gives null.
    const isAhead = NEXT_PHASES[pointer.phase].includes(record.phase);
    return isAhead || isPointedAt(record, bytes, pointer) ? record : null;
  } catch {
    return null;
  }
}

const isPointedAt = (
  { phase }: PublicationJournalRecord,
  bytes: Buffer,
  pointer: PublicationPointer,
): boolean =>
  pointer.phase === phase &&
  pointer.sizeBytes === bytes.length &&
  pointer.sha256 === createHash('sha256').update(bytes).digest('hex');

function isJournalOf(operationId: string, value: unknown): value is PublicationJournalRecord {
  const journal = readRecord(value);
  const count = readList(journal.entries).length;
  return (
    journal.product === 'kestrune' &&
    journal.version === 1 &&
    journal.operationId === operationId &&
    typeof journal.phase === 'string' &&
    journal.phase in NEXT_PHASES &&
    count > 0 &&
    count <= MAX_JOURNAL_ENTRIES
  );
}
