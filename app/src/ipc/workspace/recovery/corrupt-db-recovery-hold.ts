/*
 * Turns a pending recovery into refusals, for database access and for single channels. Each check
 * asks getPendingState afresh, so the hold ends with the recovery and no flag has to be reset
 * here. A channel that neither set names is refused to all roles, so a new channel stays shut
 * during a recovery until it is listed.
 */
import { channelSet } from '../../../shared/channels/index.ts';
import type { CorruptDbRecoveryState } from '../../../shared/channels/workspace.ts';
import { QelError } from '../../../shared/errors.ts';
import { readRole, type SessionRecord } from '../../../shared/session.ts';
import type { CorruptDbRecovery } from './corrupt-db-recovery.ts';

const RECOVERY_HOLD_ALLOWED_CHANNELS = channelSet(
  'app:focusWindow',
  'app:relaunch',
  'app:reloadRenderer',
  'auth:changePassword',
  'auth:getSession',
  'auth:login',
  'auth:logout',
  'auth:setup',
  'auth:status',
  'auth:verifyRecovery',
  'auth:recoveryCodeCount',
  'auth:generateRecoveryCodes',
  'auth:acknowledgeRecovery',
  'db:getEncryptionStatus',
  'db:lockEncryptionSession',
  'qel:acknowledgeRecovery',
  'qel:bootstrap',
  'qel:paths',
  'fileJob:cancel',
);

/** An administrator needs these to unlock the database in which the acknowledgement is recorded. */
const RECOVERY_HOLD_ADMIN_CHANNELS = channelSet('db:autoUnlockEncryption', 'db:unlockEncryption');

/** Keeps everyone out of the workspace while a recovery is pending. */
export interface CorruptDbRecoveryHold {
  isPending(): boolean;
  assertDatabaseAccess(): void;
  assertChannelAccess(channel: string, session: SessionRecord | null): void;
}

export function createCorruptDbRecoveryHold({
  getPendingState,
}: Pick<CorruptDbRecovery, 'getPendingState'>): CorruptDbRecoveryHold {
  return Object.freeze({
    isPending: () => getPendingState() !== null,

    // Looks at no role, so administrators are refused as well. The audit of an acknowledgement
    // gets past this stage by asking for the database with allowPendingRecovery.
    assertDatabaseAccess() {
      const state = getPendingState();
      if (state) throw acknowledgementRequired(state);
    },

    assertChannelAccess(channel, session) {
      // Reading the state comes before the list of allowed channels. An invalid marker makes
      // getPendingState throw, and so blocks even the allowed ones.
      const state = getPendingState();
      if (!state || RECOVERY_HOLD_ALLOWED_CHANNELS.has(channel)) return;
      // The order decides the message: an administrator's session doesn't help with an unlisted
      // channel, so only the two unlocking channels may answer that administrator access is
      // required.
      if (!RECOVERY_HOLD_ADMIN_CHANNELS.has(channel)) throw acknowledgementRequired(state);
      if (!isAdmin(session)) {
        throw held(
          'QEL_DB_RECOVERY_ADMIN_REQUIRED',
          'Administrator access is required to unlock a recovered case workspace.',
          state,
        );
      }
    },
  } satisfies CorruptDbRecoveryHold);
}

const isAdmin = (session: SessionRecord | null): boolean => readRole(session?.role ?? '') === 'admin';

const acknowledgementRequired = (state: CorruptDbRecoveryState) =>
  held(
    'QEL_DB_RECOVERY_ACKNOWLEDGEMENT_REQUIRED',
    'The case workspace is locked until an administrator acknowledges the corrupt database recovery.',
    state,
  );

/**
 * The details name the recovery and its stage, but leave out the folder, the file names and the
 * reason that the state holds too.
 */
const held = (code: string, message: string, { markerId, status }: CorruptDbRecoveryState) =>
  new QelError(code, message, { markerId, recoveryStatus: status });
