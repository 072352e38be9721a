import { createHash } from 'node:crypto';
import { hostname } from 'node:os';
import { readId } from '../../shared/values/read.ts';
import { appLocalPaths } from '../../utils/app-local-paths.ts';
import type { Settings } from '../settings/settings.ts';

/**
 * The case that each user works in at this computer, and returns to with the next sign-in there. The same user may have
 * another one open elsewhere.
 */
export interface ActiveCase {
  /** The id is not validated; null stands for no case. */
  setActiveCase(actor: string, caseId: number | null): void;
  /** At a computer where the user has not worked yet, it is the one that they have opened last. */
  getActiveCaseId(actor: string): number | null;
}

const hereOf = (actor: string): string => `active_case:${thisPlace()}:${actor}`;
const lastOf = (actor: string): string => `active_case:${actor}`;

export const createActiveCase = ({
  getMeta,
  setMeta,
}: Pick<Settings, 'getMeta' | 'setMeta'>): ActiveCase => ({
  setActiveCase(actor, caseId) {
    for (const key of [hereOf(actor), lastOf(actor)]) setMeta(key, String(caseId ?? 0));
  },
  getActiveCaseId: (actor) => readId(getMeta(hereOf(actor)) || getMeta(lastOf(actor))) || null,
});

/** Stands for this computer and its Windows user. Hashed, so that the shared database doesn't name them. */
const thisPlace = (): string =>
  createHash('sha256').update(`${hostname()} ${appLocalPaths().root}`).digest('hex').slice(0, 16);
