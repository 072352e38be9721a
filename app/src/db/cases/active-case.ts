import { readId } from '../../shared/values/read.ts';
import type { Settings } from '../settings/settings.ts';

export interface ActiveCase {
  /** Stores the case to open at the next start, or none. The id is not validated. */
  setActiveCase(caseId: number | null): void;
  getActiveCaseId(): number | null;
}

const KEY = 'active_case';

export const createActiveCase = ({
  getMeta,
  setMeta,
}: Pick<Settings, 'getMeta' | 'setMeta'>): ActiveCase => ({
  setActiveCase: (caseId) => setMeta(KEY, caseId ? String(caseId) : ''),
  getActiveCaseId: () => readId(getMeta(KEY)) || null,
});
