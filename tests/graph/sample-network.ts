/*
 * Builds a made-up case network of a chosen size, the same one for the same arguments. One running
 * index picks each record's type, name and key from short lists that repeat, and each record is
 * joined to the case node as it is added. Phones come along with their person, and some are marked
 * as known in two further cases. The few links between records are added at the end, because they
 * need the finished node list.
 */
import type {
  GraphData,
  GraphEdge,
  GraphEdgeType,
  GraphLinkedCase,
  GraphNode,
  GraphNodeType,
} from '../../app/src/shared/graph/graph-data.ts';

const FIRST = ['Lena', 'Marco', 'Aylin', 'Jonas', 'Petra', 'Samir', 'Greta', 'Viktor', 'Nora', 'Emil'];
const LAST = ['Talvik', 'Moreau', 'Okafor', 'Brandt', 'Silva', 'Haas', 'Lindqvist', 'Petrov', 'Weiss'];
const ROLES = ['Suspect', 'Witness', 'Victim', 'Contact', 'Employee', 'Owner', ''];
const FILES = [
  'Loading_bay_camera_3_night.mp4',
  'Footwear impression east door.jpg',
  'Interview recording of the second witness.wav',
  'Phone_extraction_report.pdf',
  'IMG_4472.jpg',
];

/** How many of each kind there are in ten records. */
const MIX: readonly GraphNodeType[] = [
  'file',
  'person',
  'file',
  'evidence',
  'file',
  'statement',
  'address',
  'vehicle',
  'file',
  'asset',
];

const LONG_TITLE = 'Burglary of the warehouse beside the old harbour station';

/**
 * Wraps around at the end of the list: index 12 in a list of 10 gives item 2. The list must not be
 * empty, nor the index negative.
 */
const pick = <Item>(list: readonly Item[], index: number): Item => list[index % list.length] as Item;

/**
 * The same id gives the same case wherever it is mentioned: 2 is HO-2026-0142, "Forklift
 * accident", "Closed".
 */
export const linkedCase = (id: number): GraphLinkedCase => ({
  id,
  caseNo: `HO-2026-${String(140 + id).padStart(4, '0')}`,
  title: pick([LONG_TITLE, 'Stolen delivery van', 'Forklift accident', 'Card fraud'], id),
  status: pick(['Active', 'In Review', 'Closed'], id),
});

/** The network of a case with this many records, some of them known in other cases, as the host would send it. */
export function sampleNetwork(records: number, caseId = 1): GraphData {
  const home = linkedCase(caseId);
  const caseNode: GraphNode = {
    id: `case_${caseId}`,
    type: 'case',
    label: home.caseNo,
    data: {
      id: caseId,
      case_no: home.caseNo,
      title: home.title,
      status: home.status,
      opened_at: '2026-03-05',
    },
    caseCount: 1,
    linkedCases: [],
  };
  const nodes: GraphNode[] = [caseNode];
  const edges: GraphEdge[] = [];
  const add = (type: GraphNodeType, key: number | string, label: string, more: Partial<GraphNode> = {}) => {
    // `more.data` may replace the id and case id. The merged object has to come last in the node
    // below, or `...more` would put the partial data back.
    const data = { id: key, case_id: caseId, ...more.data };
    const node = { id: `${type}_${key}`, type, label, caseCount: 1, linkedCases: [], ...more, data };
    nodes.push(node);
    return node.id;
  };
  const join = (source: string, target: string, label: string, type: GraphEdgeType) =>
    edges.push({ source, target, label, type });

  // The case node doesn't count as a record, hence `<=`. For 10 records the loop ends after index
  // 8 with 11 nodes, as the person at index 1 brought a phone. For 0 only the case is left.
  for (let index = 0; nodes.length <= records; index++) {
    const type = pick(MIX, index);
    // Keeps the keys of different cases apart, up to 100,000 indexes each: index 7 of case 2 is
    // 200007.
    const key = caseId * 100_000 + index;
    if (type === 'person') {
      const [first_name, last_name] = [pick(FIRST, index * 7), pick(LAST, index * 3)];
      const role = pick(ROLES, index);
      const data = { first_name, last_name, role, phone: `0171 555 ${1000 + index}` };
      const person = add(type, key, `${first_name} ${last_name}`, { data, linkedCases: [home] });
      join(caseNode.id, person, role || 'linked to', 'case-person');
      // The person may have taken the last place, and a phone would then exceed the requested
      // number.
      if (nodes.length > records) break;
      // People stand at 1, 11, 21, 31 and so on, so every third one, from the first, has a shared
      // phone.
      const isShared = index % 30 === 1;
      const linkedCases = isShared ? [home, linkedCase(caseId + 1), linkedCase(caseId + 2)] : [home];
      // The key has no case id in it, so networks made for two cases have phone nodes with equal
      // ids.
      const phone = add('phone', `0171555${1000 + index}`, data.phone, {
        data: { number: data.phone },
        caseCount: linkedCases.length,
        linkedCases,
      });
      join(person, phone, 'phone', 'person-phone');
    } else {
      const label = {
        file: pick(FILES, index),
        evidence: `EV-${String(index).padStart(4, '0')}: ${pick(FILES, index + 2)}`,
        statement: `STM-${String(index).padStart(3, '0')} R01: ${pick(FIRST, index)} ${pick(LAST, index)}`,
        address: `Harbour Road ${index}, Rostal`,
        vehicle: `Ford Transit RO ${1000 + index}`,
        asset: `Pallet scanner ${index}`,
      }[type as 'file'];
      const node = add(type, type === 'vehicle' ? `${caseId}_v-${index}` : key, label);
      join(caseNode.id, node, type, `case-${type}` as GraphEdgeType);
    }
  }
  const people = nodes.filter(({ type }) => type === 'person');
  const [first, second, third] = people;
  // The second person comes at index 11, so this link takes at least 13 records. The third, needed
  // for the name match below, takes 24.
  if (first && second) {
    edges.push({
      source: first.id,
      target: second.id,
      label: 'seen with',
      type: 'manual',
      notes: 'At the harbour',
      id: 'link-1',
      linkId: 'link-1',
    });
  }
  const statement = nodes.find(({ type }) => type === 'statement');
  if (statement && third) join(statement.id, third.id, 'name match', 'statement-person-name');
  return { nodes, edges };
}
