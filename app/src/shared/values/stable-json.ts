/** JSON whose members are in the order of their names, so that equal values give equal texts. */
export function stableJson(value: unknown): string {
  const names = new Set<string>();
  JSON.stringify(value, (name, member: unknown) => {
    names.add(name);
    return member;
  });
  return JSON.stringify(value, [...names].sort()) ?? 'null';
}
