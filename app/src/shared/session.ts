import type { Role } from './channels/define.ts';

/** A role may do whatever the roles of a lower rank may. */
export const ROLE_RANK: Readonly<Record<Role, number>> = Object.freeze({
  viewer: 0,
  officer: 1,
  investigator: 2,
  admin: 3,
});

export const VALID_ROLES = Object.freeze(Object.keys(ROLE_RANK)) as readonly Role[];

/** The role that a text names in any letter case. */
export const readRole = (text: string): Role | undefined =>
  VALID_ROLES.find((role) => role === text.toLowerCase());

/** A signed-in user. Every lookup returns the same object, refreshed, so sessions compare by identity. */
export interface SessionRecord {
  readonly userId: number;
  readonly username: string;
  readonly displayName: string;
  readonly role: string;
  readonly requirePasswordChange: boolean;
  readonly requireRecoveryRenewal: boolean;
}
