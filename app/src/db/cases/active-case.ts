import { readId } from '../../shared/values/read.ts';
import type { Settings } from '../settings/settings.ts';

/** The case that each user works in, and returns to with the next sign-in. */
export interface ActiveCase {
  /** The id is not validated; null stands for no case. */
  setActiveCase(actor: string, caseId: number | null): void;
  getActiveCaseId(actor: string): number | null;
}

const keyOf = (actor: string): string => `active_case:${actor}`;

export const createActiveCase = ({
  getMeta,
  setMeta,
}: Pick<Settings, 'getMeta' | 'setMeta'>): ActiveCase => ({
  setActiveCase: (actor, caseId) => setMeta(keyOf(actor), caseId ? String(caseId) : ''),
  getActiveCaseId: (actor) => readId(getMeta(keyOf(actor))) || null,
});
