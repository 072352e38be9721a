import type { GraphLinkedCase } from '../../src/shared/graph/graph-data.ts';
import { caseIdOf, type Network, type NetworkNode } from './network.ts';

/** Kinds that are known in a case because its people have them, or because it carries them. */
const SHARED_TYPES: ReadonlySet<string> = new Set(['phone', 'email', 'tag']);

/** The cases that a record belongs to. A vehicle lists every case with its plate, but belongs to its own. */
function casesOf(node: NetworkNode): readonly number[] {
  const linked = SHARED_TYPES.has(node.type) ? node.linkedCases.map(({ id }) => id) : [];
  return [caseIdOf(node), ...linked];
}

/** The case that will own a link between the nodes: the user's own if it can, or else the first of those shown. */
export function ownerOfLink(
  ends: readonly NetworkNode[],
  { caseId, caseIds }: { readonly caseId: number; readonly caseIds: readonly number[] },
): number {
  const belonging = new Set(ends.flatMap(casesOf));
  const candidates = caseIds.filter((id) => belonging.has(id));
  if (!candidates.length || candidates.includes(caseId)) return caseId;
  return Math.min(...candidates);
}

/** The cases in which the record is known, too, and that aren't in the network yet. */
export const missingCases = (
  { linkedCases }: NetworkNode,
  { caseIds }: { readonly caseIds: readonly number[] },
): readonly GraphLinkedCase[] => linkedCases.filter(({ id }) => !caseIds.includes(id));

/** The statements that a person has given, or may have given. */
export const statementsOf = ({ edgesAt }: Network, person: NetworkNode) =>
  (edgesAt.get(person) ?? []).flatMap(({ source, target, type }) =>
    target === person && (type === 'statement-person' || type === 'statement-person-name')
      ? [{ label: source.label, isLinked: type === 'statement-person' }]
      : [],
  );
