/**
 * Adds non-enumerable members, for private paths and file identities, which JSON and logs then omit. A spread drops
 * them too: pass the record itself.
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
