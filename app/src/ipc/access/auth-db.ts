import { type Accounts, createAccounts } from './accounts.ts';
import { createAuthCryptoService } from './auth-crypto-service.ts';
import { createPasswords, type Passwords } from './passwords.ts';
import { createRecoveryCodeRules, type RecoveryCodeRules } from './recovery-codes.ts';
import { createSessions, type Sessions } from './sessions.ts';
import { createUserFile, type UserFile } from './user-file.ts';

/** The workspace's users, and the sessions of this process. */
export interface AuthDb
  extends Omit<Sessions, 'openSession' | 'endSessionsOf' | 'continueWithNewPassword' | 'endAll'>,
    Omit<Passwords, 'forgetPasswordChanges'>,
    Accounts,
    RecoveryCodeRules,
    Pick<UserFile, 'initAuthDb' | 'getStoredAuthDbPath' | 'createAuthDbSnapshot'> {
  /** A restore keeps the sessions, so that the administrator who runs it stays signed in. */
  closeAuthDb(options?: { readonly keepSessions?: boolean }): void;
}

/** The bcrypt costs. Only tests may lower them. */
export interface HashCosts {
  readonly password?: number;
  readonly recoveryCode?: number;
}

export function createAuthDb({ password = 12, recoveryCode = 10 }: HashCosts = {}): AuthDb {
  const crypto = createAuthCryptoService();
  const hashPassword = (text: string) => crypto.hash(text, password);
  const userFile = createUserFile();
  const { initAuthDb, getStoredAuthDbPath, createAuthDbSnapshot } = userFile;
  const sessions = createSessions(userFile);
  const passwords = createPasswords(userFile, sessions, crypto, hashPassword);
  return Object.freeze({
    initAuthDb,
    getStoredAuthDbPath,
    createAuthDbSnapshot,
    ...sessions,
    ...passwords,
    ...createAccounts(userFile, sessions, hashPassword),
    ...createRecoveryCodeRules(userFile, sessions, crypto, recoveryCode),
    closeAuthDb({ keepSessions = false } = {}) {
      // Rejects pending hashes, so that no request continues against the closed file.
      void crypto.close();
      userFile.close();
      passwords.forgetPasswordChanges();
      if (!keepSessions) sessions.endAll();
    },
  } satisfies AuthDb);
}
