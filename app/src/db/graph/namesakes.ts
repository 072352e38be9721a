import type { Database } from 'better-sqlite3-multiple-ciphers';
import { numberNamesakes, withNumber } from '../../shared/cases/namesakes.ts';
import type { GraphNode, GraphNodeType } from '../../shared/graph/graph-data.ts';
import { readText } from '../../shared/values/read.ts';
import { buildGraph } from './build-graph.ts';
import type { Connections } from './connections.ts';
import { createRecordReader, createRecords, KIND_OF } from './graph-records.ts';

/** The others have a number in their label, or a name that may not be changed. */
const NUMBERED: ReadonlySet<GraphNodeType> = new Set([
  'person',
  'vehicle',
  'organization',
  'address',
  'asset',
  'alarm',
]);

const mayHaveNamesakes = ({ type }: GraphNode): boolean => NUMBERED.has(type);

/**
 * Numbers records that bear the name of another record of their case: "Unknown Male" may be three people, linked with
 * others each. `known` has all records of the nodes' cases, whether they are shown or not: a name must mean the same
 * record in every picture.
 */
export function tellApart(nodes: readonly GraphNode[], known: Iterable<GraphNode>): GraphNode[] {
  const lists = Map.groupBy(
    [...known].filter(mayHaveNamesakes),
    ({ type, data }) => `${type} ${data.case_id}`,
  );
  const numbers = new Map<string, string | undefined>();
  for (const list of lists.values()) {
    const found = numberNamesakes(
      list.map(({ data, label }) => ({ id: readText(data._qelEntityId ?? data.id), name: label })),
    );
    for (const [place, { id }] of list.entries()) numbers.set(id, found[place]);
  }
  return nodes.map((node) => {
    const number = numbers.get(node.id);
    return number ? { ...node, label: withNumber(node.label, number) } : node;
  });
}

/** Returns a function that does the same for nodes of cases that may be shown in part: it reads all their records. */
export function createNamesakeReader(db: Database) {
  const reader = createRecordReader(db);
  return (nodes: readonly GraphNode[], connections: Connections): GraphNode[] => {
    const records = createRecords();
    const byKind = Map.groupBy(nodes.filter(mayHaveNamesakes), ({ type }) => KIND_OF.get(type));
    for (const [kind, group] of byKind) {
      const caseIds = new Set(group.map(({ data }) => Number(data.case_id)));
      if (kind) reader.addCases(records, [...caseIds], [kind]);
    }
    return tellApart(nodes, buildGraph(records, connections).nodes.values());
  };
}
