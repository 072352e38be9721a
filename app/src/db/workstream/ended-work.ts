import { type EndedWork, readEndedWork } from '../../shared/workstream/ended-work.ts';
import { readJsonList } from '../json-columns.ts';
import type { Settings } from '../settings/settings.ts';

const keyOf = (actor: string): string => `ended_work:${actor}`;

/** Tells users how their work has ended while they were away, wherever they sign in next. */
export function createEndedWork({ getMeta, setMeta }: Pick<Settings, 'getMeta' | 'setMeta'>) {
  const read = (actor: string): EndedWork[] => readEndedWork(readJsonList(getMeta(keyOf(actor))));
  return {
    /** Keeps it until the user's next sign-in. */
    keepEndedWork(actor: string, work: readonly EndedWork[]): void {
      if (work.length) setMeta(keyOf(actor), JSON.stringify([...read(actor), ...work]));
    },
    /** Returns each only once. */
    takeEndedWork(actor: string): readonly EndedWork[] {
      const work = read(actor);
      if (work.length) setMeta(keyOf(actor), '');
      return work;
    },
  };
}
