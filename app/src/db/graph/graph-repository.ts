/*
 * Builds the graph of one case, or of several cases seen together, by collecting records, turning
 * them into nodes and edges, and joining the manual links to them. A single case is read whole,
 * and links that leave it become notes on its nodes instead of edges. The view of several cases
 * first reads more than it shows, then cuts the result down to the kept node ids. Both number
 * namesakes last, when the nodes are settled.
 */
import { type GraphData, type GraphEdge, splitNodeId } from '../../shared/graph/graph-data.ts';
import { createGraphNodeResolver } from '../cases/graph-node-resolver.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { buildGraph } from './build-graph.ts';
import { type Connections, contactsOf } from './connections.ts';
import { createLinkReader } from './graph-links.ts';
import { createRecordReader, createRecords, type GraphRecords, inOrder } from './graph-records.ts';
import { findMatches, joinMatches, personNodeId } from './matches.ts';
import { createNamesakeReader, tellApart } from './namesakes.ts';
import { noteOutsideLinks } from './outside-links.ts';

/**
 * The result has case nodes for `caseIds` only, so an expanded case that isn't listed there shows
 * its records without a node of its own.
 */
export interface GraphScope {
  readonly caseIds: readonly number[];
  /** The cases whose records are shown, not only their names. */
  readonly expandedCaseIds: readonly number[];
  /** A record that is shown whichever case has it; '' for none. */
  readonly anchorNodeId?: string;
}

export interface GraphRepository {
  /** The graph of one case. It is empty if the case doesn't exist. */
  getCaseGraph(caseId: number, connections: Connections): GraphData;
  /**
   * The graph of several cases: the records of the expanded cases, and what these are connected with in any case. Only
   * the given cases are nodes themselves.
   */
  getCrossCaseGraph(scope: GraphScope, connections: Connections): GraphData;
}

const isCase = (nodeId: string): boolean => nodeId.startsWith('case_');

/**
 * Returns the far end of each edge that touches a matching node. If only `a` matches, the edge a–b
 * gives [b]; if both match, it gives [b, a]. Duplicates stay in, so callers that need distinct ids
 * put them in a Set.
 */
const neighboursOf = (edges: readonly GraphEdge[], isOne: (nodeId: string) => boolean): string[] =>
  edges.flatMap(({ source, target }) => [
    ...(isOne(source) ? [target] : []),
    ...(isOne(target) ? [source] : []),
  ]);

export function createGraphRepository({ db }: Pick<CaseUnit, 'db'>): GraphRepository {
  const reader = createRecordReader(db);
  const readLinks = createLinkReader(db);
  const nameApart = createNamesakeReader(db);

  /** A phone or an e-mail address is read with the people who have it. */
  function addNodes(records: GraphRecords, nodeIds: readonly string[], { people }: Connections): void {
    const resolve = createGraphNodeResolver({ db });
    const owners = nodeIds.flatMap((nodeId) => {
      const known = people.get(nodeId);
      const [type, key] = splitNodeId(nodeId);
      // The connections leave out what only one person has.
      if (!known && (type === 'phone' || type === 'email')) {
        // Reads the people of all cases the resolver finds for this contact, as `people` has no
        // entry that would name its one owner.
        reader.addCases(records, resolve(type, key).caseIds, ['person']);
      }
      return known?.map((id) => personNodeId({ id })) ?? [];
    });
    reader.addNodes(records, [...nodeIds, ...owners]);
  }

  /** Reads the expanded cases, the records that are linked with them, and the neighbours of all these in any case. */
  function readAround(
    { caseIds, expandedCaseIds, anchorNodeId = '' }: GraphScope,
    links: readonly GraphEdge[],
    connections: Connections,
  ): GraphRecords {
    const records = createRecords();
    reader.addCases(records, caseIds, ['case', 'tag']);
    reader.addCases(records, expandedCaseIds);
    const expanded = new Set(expandedCaseIds.map((caseId) => `case_${caseId}`));
    // The graph isn't built yet, so this finds only what manual links tie to the expanded case
    // nodes themselves. Links from the records inside those cases follow below, as `neighbours`.
    const linked = new Set([anchorNodeId, ...neighboursOf(links, (nodeId) => expanded.has(nodeId))]);
    reader.addNodes(records, linked);

    const people = inOrder(records, 'person');
    // This first graph serves only to learn which node ids the records yield so far. The caller
    // builds the final one after the additions below.
    const { nodes } = buildGraph(records, connections);
    const neighbours = neighboursOf(links, (nodeId) => nodes.has(nodeId) || linked.has(nodeId));
    const contacts = people.flatMap(contactsOf);
    // Nodes that are already there needn't be read again. A contact of the people read so far is
    // wanted only if `connections.people` lists it, which brings in its other owners as well.
    const wanted = [
      ...[...linked, ...neighbours].filter((nodeId) => !nodes.has(nodeId)),
      ...contacts.filter((contact) => connections.people.has(contact)),
    ];
    addNodes(records, [...new Set(wanted)], connections);
    // To find who gave a statement takes all people of its case.
    const others = [...people, ...inOrder(records, 'statement')].map((row) => row.case_id);
    // Expanded cases are left out because they were read in full above.
    reader.addCases(
      records,
      [...new Set(others)].filter((caseId) => !expandedCaseIds.includes(caseId)),
      ['person', 'statement'],
    );
    return records;
  }

  return {
    getCaseGraph(caseId, connections) {
      const records = createRecords();
      reader.addCases(records, [caseId]);
      const { nodes, edges } = buildGraph(records, connections);
      const isHere = (nodeId: string) => nodes.has(nodeId);
      const manual = readLinks();
      // Keeps links with exactly one end in this case. For person_7 inside and person_9 outside,
      // true !== false holds; with both ends inside or both outside, the two sides are equal and
      // the link is dropped here.
      const links = manual.filter(({ source, target }) => isHere(source) !== isHere(target));
      // The far ends go into records of their own, so that they supply labels and cases for the
      // notes without becoming nodes of this case.
      const outside = createRecords();
      addNodes(outside, neighboursOf(links, isHere), connections);
      const others = nameApart([...buildGraph(outside, connections).nodes.values()], connections);
      const noted = noteOutsideLinks(nodes, {
        caseId,
        links,
        others: new Map(others.map((node) => [node.id, node])),
        cases: connections.cases,
      });
      // The case was read whole, so its own nodes are also the full list of possible namesakes,
      // and no further reading is needed as it is for `others`.
      return {
        nodes: tellApart(noted, noted),
        edges: [...edges, ...manual.filter(({ source, target }) => isHere(source) && isHere(target))],
      };
    },

    getCrossCaseGraph({ caseIds, expandedCaseIds, anchorNodeId = '' }, connections) {
      const links = readLinks();
      const expanded = new Set(expandedCaseIds.map((caseId) => `case_${caseId}`));
      const records = readAround({ caseIds, expandedCaseIds, anchorNodeId }, links, connections);
      const { nodes, edges } = buildGraph(records, connections);
      const isHere = ({ source, target }: GraphEdge) => nodes.has(source) && nodes.has(target);
      const joins = [...edges, ...links].filter(isHere);

      // The centre of the picture: the anchor and whatever an edge or a manual link joins to an
      // expanded case. Case nodes are taken out, or everything around a neighbouring case would be
      // kept as well.
      const chosen = new Set(
        [anchorNodeId, ...neighboursOf(joins, (nodeId) => expanded.has(nodeId))].filter((id) => !isCase(id)),
      );
      const people = inOrder(records, 'person');
      const isChosen = (person: { readonly id: number }) => chosen.has(personNodeId(person));
      // Goes one step out from the chosen nodes and stops there. With cases 1 and 2 given and 1
      // expanded, a person_5 joined to case_1 is chosen, and a person_8 linked to person_5 is
      // kept; a case_3 is not, and neither is something joined to person_8 alone.
      const kept = new Set([
        ...caseIds.map((caseId) => `case_${caseId}`),
        ...chosen,
        ...neighboursOf(joins, (nodeId) => chosen.has(nodeId)).filter((id) => !isCase(id)),
        ...findMatches(people, isChosen).map(personNodeId),
      ]);
      // `kept` may hold ids for which no node was built, such as a given case that doesn't exist.
      // Hence an edge needs both ends among the nodes too.
      const isKept = (edge: GraphEdge) => isHere(edge) && kept.has(edge.source) && kept.has(edge.target);
      return {
        nodes: nameApart(
          [...nodes.values()].filter(({ id }) => kept.has(id)),
          connections,
        ),
        edges: [
          ...edges.filter(isKept),
          ...joinMatches(
            people.filter((person) => kept.has(personNodeId(person))),
            isChosen,
            connections,
          ),
          ...links.filter(isKept),
        ],
      };
    },
  };
}
