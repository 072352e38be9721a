/*
 * Turns the rows of one or more cases into the nodes and edges of a graph. Two tables of functions
 * say how each kind of record is shown; `buildGraph` goes through the kinds in a fixed order and
 * fills one map of nodes and one list of edges. Ids are made of a type and a key, so records that
 * share a phone number or an email address meet at one node. The connections, found beforehand,
 * say in which cases a node is known. Cases come first and people before statements, which sets
 * the order of the result.
 */
import { WHOLE_NAMES } from '../../shared/cases/namesakes.ts';
import { getEvidenceCode } from '../../shared/evidence/item-types.ts';
import {
  type GraphEdge,
  type GraphEdgeType,
  type GraphNode,
  type GraphNodeType,
  splitNodeId,
} from '../../shared/graph/graph-data.ts';
import { revisionLabel, statementLabel } from '../../shared/statements/statement-record.ts';
import { readText, sentText } from '../../shared/values/read.ts';
import { emailsIn, phonesIn } from '../cases/contacts.ts';
import {
  type EmbeddedRecord,
  identityOf,
  isEmbeddedRecord,
  nameOldTexts,
} from '../cases/embedded-records.ts';
import { identityToBe } from '../cases/record-numbers.ts';
import { readJsonList } from '../json-columns.ts';
import type { Connections } from './connections.ts';
import { type GraphRecords, inOrder, type RecordRow } from './graph-records.ts';
import { createProviderFinder } from './provider-match.ts';

export interface BuiltGraph {
  /**
   * By node id, in the order in which they were first added.
   */
  readonly nodes: ReadonlyMap<string, GraphNode>;
  /** Some may end at a record that was not read. */
  readonly edges: readonly GraphEdge[];
}

/**
 * Goes with the edges that rest on a provider's name, so that nobody takes them for a link someone
 * made.
 */
const NAME_MATCH_NOTE = 'Matched by name only. Not linked by an officer.';

/** How a record is shown, and what joins its case to it. */
type Shown = readonly [type: GraphNodeType, label: string, edge: GraphEdgeType, relation: string];

/** Only items in the chain of custody are evidence. */
export const nodeTypeOfItem = (itemType: unknown): 'evidence' | 'file' =>
  ['physical', 'evidence_file'].includes(readText(itemType).toLowerCase()) ? 'evidence' : 'file';

/**
 * Leaves out empty values together with their separator: a code without a file name is "EV-12345",
 * not "EV-12345: ".
 */
const joined = (separator: string, ...values: readonly unknown[]): string =>
  values.map(sentText).filter(Boolean).join(separator);
const firstOf = (...values: readonly unknown[]): string => values.map(sentText).find(Boolean) ?? '';

/**
 * Each entry gets a row as it was read. An empty label is allowed here, as `addRecords` and
 * `addNode` fall back to the id.
 */
const SHOW = {
  person: (row) => [
    'person',
    WHOLE_NAMES.people({ firstName: row.first_name, lastName: row.last_name }),
    'case-person',
    firstOf(row.role, 'linked to'),
  ],
  address: (row) => ['address', WHOLE_NAMES.places(row), 'case-address', 'location'],
  asset: (row) => [
    'asset',
    WHOLE_NAMES.assets({ name: row.name, assetNumber: row.asset_number }),
    'case-asset',
    'asset',
  ],
  alarm: (row) => [
    'alarm',
    WHOLE_NAMES.alarms({
      deviceName: row.device_name,
      deviceIdentifier: row.device_identifier,
      deviceType: row.device_type,
    }) || `Device ${row.id}`,
    'case-alarm',
    firstOf(row.device_type, 'alarm/device'),
  ],
  item(row) {
    // A name of blanks counts as none, so " " gives way to the stored name.
    const name = readText(row.original_name) || readText(row.stored_name);
    // The type becomes part of the node's id: item 7 is `evidence_7` if physical, while item 8 of
    // type "file" is `file_8`. Whatever refers to an item must choose the type by the same rule.
    return nodeTypeOfItem(row.item_type) === 'evidence'
      ? ['evidence', joined(': ', getEvidenceCode(row), name), 'case-evidence', 'evidence']
      : ['file', name, 'case-file', 'file'];
  },
  statement(row) {
    const number = `${statementLabel(row.statement_number)} ${revisionLabel(Number(row.revision_number))}`;
    const label = `${number}: ${firstOf(row.provider_name, row.title, 'Statement')}`;
    return ['statement', label, 'case-statement', 'statement'];
  },
  tag: (row) => ['tag', firstOf(row.name), 'case-tag', 'tagged'],
} satisfies Partial<Record<keyof GraphRecords, (row: RecordRow) => Shown>>;

/** The same for the entries of a list inside the case's row. Their places in it change, and name nobody. */
const SHOW_LISTED = {
  // These have no row id to fall back on, so a vehicle without any name gets a fixed word.
  vehicles_json: (vehicle) => [
    'vehicle',
    WHOLE_NAMES.vehicles(vehicle) || 'Vehicle',
    'case-vehicle',
    'vehicle',
  ],
  orgs_json: (org) => ['organization', WHOLE_NAMES.orgs(org) || 'Org', 'case-org', 'organization'],
} satisfies Readonly<Record<string, (entry: EmbeddedRecord) => Shown>>;

/** Turns records into nodes, and the ways in which they belong together into edges. */
export function buildGraph(records: GraphRecords, { cases, casesOf }: Connections): BuiltGraph {
  const nodes = new Map<string, GraphNode>();
  const edges: GraphEdge[] = [];

  /** `ownCase` is the only case that lists the node, unless the connections name more. */
  function addNode(id: string, label: string, data: GraphNode['data'], ownCase?: number): string {
    // The first one to add a node decides its label and data. Later calls with the same id change
    // nothing, which lets several people lead to one phone number.
    if (!nodes.has(id)) {
      const caseIds = casesOf.get(id) ?? (ownCase ? [ownCase] : []);
      // A case id that the connections don't know is dropped here. If none remains, the count
      // below is still 1, for the case that the node was found in.
      const linkedCases = caseIds.flatMap((caseId) => cases.get(caseId) ?? []);
      nodes.set(id, {
        id,
        type: splitNodeId(id)[0],
        label: label.trim() || id,
        data,
        caseCount: linkedCases.length || 1,
        linkedCases,
      });
    }
    // Returned even if the node was there already, so that callers can draw their edge either way.
    return id;
  }
  function addEdge(type: GraphEdgeType, source: string, target: string, label: string, notes?: string): void {
    // Without notes the key is left out altogether, rather than set to undefined.
    edges.push({ source, target, label, type, ...(notes && { notes }) });
  }

  function addRecords(kind: keyof typeof SHOW, addMore?: (node: string, row: RecordRow) => void): void {
    for (const row of inOrder(records, kind)) {
      const [type, label, edge, relation] = SHOW[kind](row);
      // People and tags name their case even when the connections don't list them. Other kinds
      // then have no linked cases.
      const ownCase = type === 'person' || type === 'tag' ? row.case_id : undefined;
      // An empty label becomes the row's id, such as "2". One of blanks passes this check, is
      // trimmed in `addNode` and becomes the whole node id, such as "person_3".
      const node = addNode(`${type}_${row.id}`, label || String(row.id), row, ownCase);
      addEdge(edge, `case_${row.case_id}`, node, relation);
      // Runs after the edge from the case, so that a person's phones and emails follow the person
      // in both lists.
      addMore?.(node, row);
    }
  }
  function addListed(column: keyof typeof SHOW_LISTED): void {
    for (const { case_id, [column]: list } of inOrder(records, 'lists')) {
      // The place is counted before unusable entries are skipped. In a list of four with null in
      // second place, the last one still has place 3.
      for (const [place, entry] of nameOldTexts(readJsonList(sentText(list))).entries()) {
        if (!isEmbeddedRecord(entry)) continue;
        const [type, label, edge, relation] = SHOW_LISTED[column](entry);
        // Photos are kept inside the entry itself and would make the graph's data large.
        const shown = Object.fromEntries(Object.entries(entry).filter(([name]) => !name.startsWith('photo')));
        const data = { ...shown, _qelEntityId: identityToBe(column, entry, place), case_id };
        // The entry's own identity is preferred, as in `vehicle_1_v-1`. Only without one does the
        // place serve, as in `vehicle_1_0`, and that id changes when the list is reordered.
        const node = addNode(`${type}_${case_id}_${identityOf(entry) || place}`, label, data);
        addEdge(edge, `case_${case_id}`, node, relation);
      }
    }
  }

  for (const row of inOrder(records, 'case')) {
    addNode(`case_${row.id}`, firstOf(row.case_no, row.title, row.id), row);
  }
  addRecords('person', (person, row) => {
    for (const { digits, text, number } of phonesIn(row.phone)) {
      const known = nodes.get(`phone_${digits}`);
      // Who shares a number needn't share the second one that was typed with it.
      if (known && known.label !== text && known.label.replace(/\D/g, '') !== digits) {
        // Say the first person typed "01234 567890/567891" and the next one "01234 567890". The
        // label's digits are more than this number's, so the node is renamed to the single number.
        // A mere difference in spacing keeps the first label. Setting a key that exists also keeps
        // its place in the map.
        nodes.set(known.id, { ...known, label: number, data: { number } });
      }
      const phone = addNode(`phone_${digits}`, text, { number: text }, row.case_id);
      addEdge('person-phone', person, phone, 'phone');
    }
    for (const address of emailsIn(row.email)) {
      const email = addNode(`email_${address}`, address, { email: address }, row.case_id);
      addEdge('person-email', person, email, 'email');
    }
  });
  for (const kind of ['address', 'asset', 'alarm', 'item'] as const) addRecords(kind);
  // Takes the people of all the cases read, and is made once for all statements.
  const findProvider = createProviderFinder(records.person.values());
  addRecords('statement', (statement, row) => {
    const provider = findProvider(row);
    // No provider, or no certain one: the statement then hangs on its case alone.
    if (!provider) return;
    const person = `person_${provider.id}`;
    // A linked provider and a guessed one get different edge types, so that they can be told
    // apart.
    if (provider.isLinked) addEdge('statement-person', statement, person, 'provided by');
    else addEdge('statement-person-name', statement, person, 'name match', NAME_MATCH_NOTE);
  });
  addRecords('tag');
  addListed('vehicles_json');
  addListed('orgs_json');
  return { nodes, edges };
}
