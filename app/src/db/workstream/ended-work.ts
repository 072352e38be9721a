import { type EndedWork, readEndedWork } from '../../shared/workstream/ended-work.ts';
import { readJsonList } from '../json-columns.ts';
import type { Settings } from '../settings/settings.ts';

const LEFT_BY_PURGES = {
  operationId: '',
  title: 'Files left by purges',
  hasFailed: true,
  outcome: 'Delete by hand what is no longer needed. System Logs names all of these files.',
};

const keyOf = (actor: string): string => `ended_work:${actor}`;

/** Tells users how their work has ended while they were away, wherever they sign in next. */
export function createEndedWork({ getMeta, setMeta }: Pick<Settings, 'getMeta' | 'setMeta'>) {
  const read = (actor: string): EndedWork[] => readEndedWork(readJsonList(getMeta(keyOf(actor))));
  return {
    /** Keeps it until the user's next sign-in. */
    keepEndedWork(actor: string, work: readonly EndedWork[]): void {
      if (work.length) setMeta(keyOf(actor), JSON.stringify([...read(actor), ...work]));
    },
    /** Adds a line for each file to one entry: a single night may purge more cases than there is room for entries. */
    keepLeftFiles(actor: string, files: readonly string[]): void {
      const work = read(actor);
      const others = work.filter(({ title }) => title !== LEFT_BY_PURGES.title);
      const told = work.filter((one) => !others.includes(one)).flatMap(({ details }) => details);
      setMeta(keyOf(actor), JSON.stringify([...others, { ...LEFT_BY_PURGES, details: [...told, ...files] }]));
    },
    /** Returns each only once. */
    takeEndedWork(actor: string): readonly EndedWork[] {
      const work = read(actor);
      if (work.length) setMeta(keyOf(actor), '');
      return work;
    },
  };
}
