/*
 * Generates sets of one-time recovery codes, signs users in with them and records that a renewed
 * set was saved. The database receives only bcrypt hashes, so the readable codes exist just in the
 * result of the call that made them. Using the last code sets recovery_renewal_required on the
 * account. The next generated set then comes with a random generation, which the page must send
 * back to lift the requirement. Hashing and comparing happen before the transactions, which
 * therefore check the account again.
 */
import { randomBytes } from 'node:crypto';
import type { UserDatabase } from '../../db/access/user-database.ts';
import type { RecoveryCodeRow, UserRow } from '../../db/access/user-tables.ts';
import type { RecoveryCodes, SignedIn } from '../../shared/channels/access.ts';
import type { Outcome } from '../../shared/channels/outcome.ts';
import { isoNow } from '../../shared/values/time.ts';
import { normalizeUsername } from './account-fields.ts';
import type { AuthCryptoService } from './auth-crypto-service.ts';
import { refusal, refused } from './refusal.ts';
import type { Sessions } from './sessions.ts';
import { createTurns } from './turns.ts';
import { NOT_OPEN, type UserFile } from './user-file.ts';

/**
 * Besides the size of a set, this is the number of hashes compared per attempt and the number of
 * unused codes needed for an acknowledgement.
 */
const RECOVERY_CODE_COUNT = 5;
/** Compared for names without codes, so that they take as long as any other. */
const DUMMY_RECOVERY_HASH = '$2b$10$6BaC.5GXSVmpLxcIJvBN3.hHPd3NsqMIIYairnariAWLoKeXnj3vu';

/**
 * Single-use codes that sign a user in without the password. A user who has used up a set must generate a new one and
 * confirm having saved it.
 */
export interface RecoveryCodeRules {
  /** Replaces the unused codes. Refuses when the password has changed since the given version. */
  generateRecoveryCodesForUser(userId: number, credentialVersion?: number): Promise<RecoveryCodes>;
  /**
   * Counts the unused codes only.
   */
  getRecoveryCodeCount(userId: number): number;
  /** When the user's present set was made; '' if none of it is left. */
  getRecoveryCodesMadeAt(userId: number): string;
  verifyRecoveryCode(username: string, code: string): Promise<Outcome<SignedIn>>;
  acknowledgeRecoveryCodes(token: string, generation: string): void;
}

export function createRecoveryCodeRules(
  userFile: UserFile,
  sessions: Sessions,
  { compareMany, hashMany }: Pick<AuthCryptoService, 'compareMany' | 'hashMany'>,
  rounds: number,
): RecoveryCodeRules {
  const takeTurns = createTurns();

  async function signIn(username: string, code: string): Promise<Outcome<SignedIn>> {
    const users = userFile.current;
    if (!users) return refused(NOT_OPEN);
    const found = users.stmtFindActiveUser.get(username);
    const codes = found ? users.stmtListUnusedCodes.all(found.id) : [];
    // The list is filled up to five, so the number of comparisons doesn't show how many codes are
    // left. With two unused codes, entries 0 and 1 hold their hashes and entries 2 to 4 the dummy.
    const entries = Array.from({ length: RECOVERY_CODE_COUNT }, (_, index) => ({
      value: normalizeRecoveryCode(code),
      hash: codes[index]?.code_hash ?? DUMMY_RECOVERY_HASH,
    }));
    const results = await compareMany(entries);
    // Relies on results coming back in the order of the entries. Only real codes are searched, so
    // a hit on a dummy entry is ignored.
    const match = codes.find((_, index) => results[index]);
    const user = found && match && consume(users, found, match);
    if (!user) {
      // The log tells a code that consume turned down from one that matched nothing, while the
      // user gets the same sentence for both.
      const context = match ? 'already_used' : 'no_match';
      users.logAuthEvent({ username, event: 'recovery_fail', context });
      return refused('Invalid username or recovery code.');
    }
    users.logAuthEvent({ username, event: 'recovery_code_used', context: `code_id=${match.id}` });
    return { ok: true, ...sessions.openSession(user, 'recovery code') };
  }

  return {
    async generateRecoveryCodesForUser(userId, credentialVersion) {
      const users = userFile.requireUsers();
      const codes = Array.from({ length: RECOVERY_CODE_COUNT }, createRecoveryCode);
      // Hashed in normalized form, as signIn compares them, so dashes, spaces and case don't
      // matter when a code is typed. This comes before the transaction, whose callback is
      // synchronous and can't await it.
      const hashes = await hashMany(codes.map(normalizeRecoveryCode), rounds);
      const generation = users.runImmediateTransaction(() => {
        const user = users.stmtGetUser.get(userId);
        if (user?.is_active !== 1) throw refusal('User not found.');
        // A caller that gives no version skips this check.
        if (credentialVersion !== undefined && credentialVersion !== user.credential_version) {
          throw refusal('Not authenticated.');
        }
        replaceCodes(users, userId, hashes);
        const { recovery_renewal_required } = user;
        // Only an account that must renew gets a generation, 64 hex digits long. Each new set
        // overwrites the previous value, so an acknowledgement of an older set fails.
        const recovery_generation = recovery_renewal_required === 1 ? randomBytes(32).toString('hex') : null;
        users.stmtSetRecoveryRenewal.run({ id: userId, recovery_renewal_required, recovery_generation });
        return recovery_generation;
      });
      return generation ? { codes, generation } : { codes };
    },

    getRecoveryCodeCount: (userId) => userFile.requireUsers().stmtListUnusedCodes.all(userId).length,
    getRecoveryCodesMadeAt: (userId) =>
      userFile.requireUsers().stmtListUnusedCodes.get(userId)?.created_at ?? '',

    verifyRecoveryCode(givenName, code) {
      const username = normalizeUsername(givenName);
      return takeTurns(username, () => signIn(username, code));
    },

    acknowledgeRecoveryCodes(token, generation) {
      const users = userFile.requireUsers();
      const { username } = users.runImmediateTransaction(() => {
        const session = sessions.requireSession(token);
        const user = users.stmtGetUser.get(session.userId);
        // Without the first test, a missing generation would equal that of a missing user, as both
        // are undefined.
        const isCurrent = generation && user?.recovery_generation === generation;
        // A code that was used meanwhile may have been the only one that was kept.
        if (!isCurrent || users.stmtListUnusedCodes.all(user.id).length !== RECOVERY_CODE_COUNT) {
          throw refusal('Current recovery codes must be acknowledged.');
        }
        // Clearing the generation together with the requirement makes an acknowledgement work
        // once.
        const renewed = { id: user.id, recovery_renewal_required: 0, recovery_generation: null };
        users.stmtSetRecoveryRenewal.run(renewed);
        return user;
      });
      users.logAuthEvent({ username, event: 'recovery_codes_acknowledged' });
    },
  };
}

/** Marks a code as used, for all hosts. Returns the updated account, or undefined if the code was used meanwhile. */
function consume(users: UserDatabase, found: UserRow, code: RecoveryCodeRow): UserRow | undefined {
  // The code was matched outside any transaction, so the account and the code are both checked
  // again here before the sign-in counts.
  return users.runImmediateTransaction(() => {
    const user = users.stmtGetUser.get(found.id);
    if (user?.is_active !== 1 || user.credential_version !== found.credential_version) return;
    // The count of changed rows decides who gets the code: if two attempts matched it, the one
    // that changes no row is turned down.
    if (users.stmtUseCode.run(isoNow(), code.id).changes !== 1) return;
    // Counted after the update, so the code just used is no longer included. With two left, using
    // one leaves 1 and the flag as it was; using the other leaves 0 and sets the flag to 1.
    const isLast = users.stmtListUnusedCodes.all(user.id).length === 0;
    const recovery_renewal_required = isLast ? 1 : user.recovery_renewal_required;
    // Dropping the generation voids an acknowledgement still under way, since the set it stands
    // for has just lost a code.
    users.stmtSetRecoveryRenewal.run({ id: user.id, recovery_renewal_required, recovery_generation: null });
    // The row was read before the update, so the new flag is put over it for the session that is
    // opened from it.
    return { ...user, recovery_renewal_required };
  });
}

/**
 * Must run inside the caller's transaction, so that deleting the old codes and inserting the new
 * ones succeed or fail together. Used codes are not deleted here.
 */
function replaceCodes(users: UserDatabase, user_id: number, hashes: readonly string[]): void {
  // One time for the whole set, so getRecoveryCodesMadeAt may read it from whichever unused code
  // comes first.
  const created_at = isoNow();
  users.stmtDeleteUnusedCodes.run(user_id);
  for (const [index, code_hash] of hashes.entries()) {
    users.stmtInsertCode.run({ user_id, code_hash, label: `Code ${index + 1}`, created_at });
  }
}

/** Four groups of four digits: `3F9A-…`. */
const createRecoveryCode = (): string =>
  randomBytes(8)
    .toString('hex')
    .toUpperCase()
    .replace(/.{4}(?=.)/g, '$&-');

/**
 * Turns '3f9a 12cd' and '3F9A-12CD' into the same '3F9A12CD'. A change here would make the stored
 * hashes unreachable if it altered the result for existing codes.
 */
const normalizeRecoveryCode = (code: string): string => code.replace(/[-\s]/g, '').toUpperCase();
