/**
 * Gives a record members that no copy, answer or log line takes along, for private paths and file identities.
 * A spread drops them too: pass the record itself on.
 */
export const withHidden = <Target extends object, Members extends object>(
  target: Target,
  members: Members,
): Target & Members => {
  for (const [name, value] of Object.entries(members)) {
    Object.defineProperty(target, name, { value, configurable: true });
  }
  return target as Target & Members;
};
