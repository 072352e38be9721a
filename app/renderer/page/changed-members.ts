/** The members whose JSON differs from `before`. Only these are sent, so that other users' changes are kept. */
export const changedMembers = <Members extends object>(now: Members, before: Members): Partial<Members> =>
  Object.fromEntries(
    Object.entries(now).filter(
      ([name, value]) => JSON.stringify(value) !== JSON.stringify(before[name as keyof Members]),
    ),
  ) as Partial<Members>;
