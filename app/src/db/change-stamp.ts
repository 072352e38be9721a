import type { CaseUnit } from './unit-of-work.ts';

export function createChangeStamp({ db }: Pick<CaseUnit, 'db'>) {
  // `data_version` counts the commits of other connections, `total_changes` the writes of this one.
  const stamp = db
    .prepare<[], string>("SELECT data_version || ':' || total_changes() FROM pragma_data_version")
    .pluck();
  return {
    /** Differs after any connection has changed the database. Cheap enough to ask for every file of an export. */
    getChangeStamp: (): string => String(stamp.get()),
  };
}
