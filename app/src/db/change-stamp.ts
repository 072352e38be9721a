import type { CaseUnit } from './unit-of-work.ts';

let connections = 0;

export function createChangeStamp({ db }: Pick<CaseUnit, 'db'>) {
  // `data_version` counts the commits of other connections, `total_changes` the writes of this one.
  const stamp = db
    .prepare<[], string>("SELECT data_version || ':' || total_changes() FROM pragma_data_version")
    .pluck();
  connections += 1;
  const connection = connections;
  return {
    /**
     * Differs after any connection has changed the database, and after it was opened anew. Cheap enough to ask for
     * every file of an export.
     */
    getChangeStamp: (): string => `${connection}:${stamp.get()}`,
  };
}
