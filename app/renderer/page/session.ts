import type { PublicSession, SignedIn } from '../../src/shared/channels/access.ts';
import type { Role } from '../../src/shared/channels/define.ts';
import { readRole } from '../../src/shared/session.ts';
import { createEvent } from './event.ts';

/** Set from sign-in until the session ends. The page keeps the session nowhere else. */
let held: SignedIn | null = null;
/** True once the sign-in screens are done and the workspace may open. */
let isPublished = false;
let lastUser = '';

const started = createEvent<[session: PublicSession]>();
const ended = createEvent();
const otherUser = createEvent();

/** The signed-in user; null until the sign-in screens are done. */
export const currentSession = (): PublicSession | null => (isPublished && held ? held.session : null);
/** The same, also while the sign-in screens are still open. */
export const heldUser = (): PublicSession | null => held?.session ?? null;
export const currentRole = (): Role | undefined => readRole(currentSession()?.role ?? '');
/** The acting user's name, as records and the page show it. */
export const getCurrentUser = (): string => currentSession()?.displayName || 'User';
/** Whether a user has left this page locked, or was signed out by the host. */
export const isLocked = (): boolean => !held && lastUser !== '';
/** For channels that take it in their arguments; '' without a session. */
export const sessionToken = (): string => held?.token ?? '';

/** Returns a check to call after each await: whether the same session still runs. */
export function followSession(): () => boolean {
  const token = sessionToken();
  return () => sessionToken() === token;
}

/**
 * The same for long work, such as an import or an export, which a workstation lock doesn't end: whether its user is
 * signed in, perhaps again.
 */
export function followUser(): () => boolean {
  const user = currentSession()?.username;
  return () => currentSession()?.username === user;
}

/** Runs after each sign-in, before the workspace opens. */
export const onSessionStart = started.on;
/** Runs when a session ends without a page reload. Modules clear their session state here. */
export const onSessionEnd = ended.on;
/** Runs when a different user signs in. Modules clear drafts that survive a workstation lock here. */
export const onOtherUser = otherUser.on;

/** Keeps a session whose user may still have to choose a password or to save recovery codes. */
export function holdSession(signedIn: SignedIn): void {
  held = signedIn;
  isPublished = false;
}

export function updateSession(patch: Partial<PublicSession>): void {
  if (held) held = { ...held, session: { ...held.session, ...patch } };
}

export function publishSession(): void {
  if (!held || isPublished) return;
  isPublished = true;
  if (held.session.username !== lastUser) otherUser.emit();
  lastUser = held.session.username;
  started.emit(held.session);
}

export function forgetSession(): void {
  held = null;
  isPublished = false;
  ended.emit();
}
