import type { KnownNumbers } from '../../../db/backup/rebuild/keep-numbers.ts';
import { isRestoreNote } from '../../../shared/backup/restore-notes.ts';
import { PURGE_PAUSE_DAYS } from '../../../shared/cases/retention-sweep.ts';
import { countOf, fmtBytes, listNames } from '../../../shared/text.ts';
import { localDateOf } from '../../../shared/values/local-date.ts';
import { SNAPSHOT_DAYS } from './safety-snapshot.ts';

/** An earlier evidence root, which a restore leaves alone. No restored record names its files. */
export interface FormerFolder {
  readonly path: string;
  readonly fileCount: number;
}

export interface RestoreFacts {
  readonly countWarnings: readonly string[];
  readonly knownNumbers: KnownNumbers;
  /** What administrators have yet to confirm of an earlier restore. */
  readonly earlierNotes: readonly string[];
  /** The case database was encrypted, and the backup isn't. */
  readonly lostEncryption: boolean;
  /** The case database opens with another passphrase than before, or had none. */
  readonly hasOtherPassphrase: boolean;
  /** The numbers of the cases that would be purged now. */
  readonly dueCases: readonly string[];
  readonly formerFolders: readonly FormerFolder[];
  readonly hasAuthDb: boolean;
  readonly restoreAuthDb: boolean;
  /** The safety snapshot, which holds all that was replaced. */
  readonly snapshot: { readonly folder: string; readonly sizeBytes: number };
}

/** What a restore tells the administrator, in whole sentences. `isRestoreNote` finds those that must be read. */
export const describeRestore = (facts: RestoreFacts): readonly string[] => [
  ...facts.countWarnings.map((note) => `Row-count note: ${note}`),
  ...numberNotes(facts),
  ...(facts.lostEncryption ? [ENCRYPTION_LOST] : []),
  ...(facts.hasOtherPassphrase ? [OTHER_PASSPHRASE] : []),
  ...(facts.dueCases.length ? [purgeNote(facts.dueCases)] : []),
  ...(facts.formerFolders.length ? [formerFoldersNote(facts.formerFolders)] : []),
  ...(facts.hasAuthDb ? [facts.restoreAuthDb ? ACCOUNTS_RESTORED : ACCOUNTS_LEFT_OUT] : []),
  ...(facts.restoreAuthDb ? [SIGN_IN_NOTE] : []),
  `Safety note: The replaced workspace (${fmtBytes(facts.snapshot.sizeBytes)}) is kept in ${facts.snapshot.folder}. The first restore after ${SNAPSHOT_DAYS} days deletes it.`,
];

/** The sentences that outlast the restart. */
export const notesToKeep = (told: readonly string[]): readonly string[] =>
  told.filter((sentence) => isRestoreNote(sentence) && sentence !== SIGN_IN_NOTE);

/** The numbers that an earlier restore has left unknown are still unknown after this one. */
const numberNotes = ({ knownNumbers, earlierNotes }: RestoreFacts): readonly string[] =>
  knownNumbers === 'all'
    ? earlierNotes.filter((note) => note.startsWith('Number note: '))
    : [`Number note: ${NUMBERS_UNKNOWN[knownNumbers]} ${NEXT_NUMBER}`];

const ENCRYPTION_LOST =
  'Encryption note: The backup was not encrypted, so the case database is no longer encrypted. Enable encryption again in the Database settings.';
const NUMBERS_UNKNOWN = {
  damaged: 'The database was damaged, so some numbers that were given after the backup are not known.',
  elsewhere:
    'The replaced workspace is not the one that was backed up, so numbers that were given there after the backup are not known.',
};
const NEXT_NUMBER =
  'Before anyone creates a case, enter the next free number under Settings, Case Numbering. Compare new EV numbers with the labels of exhibits that were taken in since the backup.';
const OTHER_PASSPHRASE =
  'Passphrase note: The case database now opens with the passphrase that it had when the backup was made. Tell everyone who unlocks it.';
const ACCOUNTS_RESTORED =
  'User accounts and roles were restored from qel-auth.sqlite. QEL will restart so the restored accounts take effect.';
const SIGN_IN_NOTE =
  'Account note: After the restart, sign in with a user name and password from the backup. The accounts that were on this computer no longer work.';
const ACCOUNTS_LEFT_OUT =
  'This backup included user account data, but it was not restored because the restore-auth option was left off.';

function purgeNote(dueCases: readonly string[]): string {
  const are = dueCases.length === 1 ? 'is past its purge date' : 'are past their purge dates';
  const end = localDateOf(new Date(Date.now() + PURGE_PAUSE_DAYS * 86_400_000));
  return `Purge note: ${countOf(dueCases.length, 'archived case')} ${are}: ${listNames(dueCases)}. Automatic purging is paused until ${end}; give the cases that must stay another status before then.`;
}

const formerFoldersNote = (folders: readonly FormerFolder[]): string =>
  `Evidence note: Former evidence folders keep their files, which the restored records don't use: ${listNames(
    folders.map(({ path, fileCount }) => `${path} (${countOf(fileCount, 'file')})`),
  )}. Each case's part goes when the case is purged.`;
