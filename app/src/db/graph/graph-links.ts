/*
 * Keeps the links that users draw by hand between records: it checks and stores them, removes them
 * and reads them back as graph edges. A row holds each end as a type and an id, and
 * `createNodeFinder` turns these into the node id that is right now, both for edges and for the
 * audit log. Writing and removing go through `changeCase` of the case that owns the link, which
 * gets the answer together with the audit message and its details. Those details name the ends
 * only as far as the owning case knows them.
 */
import { randomUUID } from 'node:crypto';
import type { Database } from 'better-sqlite3-multiple-ciphers';
import type { Outcome, Refusal } from '../../shared/channels/outcome.ts';
import { cutText } from '../../shared/graph/captions.ts';
import { type GraphEdge, splitNodeId } from '../../shared/graph/graph-data.ts';
import { shortenMiddle } from '../../shared/text.ts';
import { readId, readRecord, readText } from '../../shared/values/read.ts';
import {
  createGraphNodeResolver,
  type LinkEnd,
  normalizeNodeId,
  normalizeNodeType,
} from '../cases/graph-node-resolver.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { buildGraph, nodeTypeOfItem } from './build-graph.ts';
import { createRecordReader, createRecords } from './graph-records.ts';
import { createNamesakeReader } from './namesakes.ts';

export interface GraphLinks {
  /** Links two records by hand. The case that owns the link must have one of them; the other may be in any case. */
  createGraphLink(request: unknown, actor: string): Outcome<{ readonly id: string }>;
  /**
   * Refuses a blank or unknown id, but throws if the case that owns the link is archived.
   */
  deleteGraphLink(linkId: unknown, actor: string): Outcome;
}

/**
 * Ids are text because not every node has a plain number: a vehicle's may be `1_0`, and a phone's
 * may start with a zero. The case id is text as well, and has to be made a number before it is
 * compared with a record's `case_id`.
 */
interface StoredLink {
  readonly case_id: string;
  readonly source_type: string;
  readonly source_id: string;
  readonly target_type: string;
  readonly target_id: string;
  readonly relationship: string;
}

const DEFAULT_RELATIONSHIP = 'linked to';
/**
 * Both types stand for a row of `evidence`, so the same id under either type is the same item.
 */
const ITEM_TYPES: readonly string[] = ['file', 'evidence'];

/** Returns a function that finds the node at one end of a stored link. */
function createNodeFinder(db: Database) {
  const itemTypeOf = db.prepare<[id: string], string>('SELECT item_type FROM evidence WHERE id = ?').pluck();
  return (storedType: string, storedId: string): string => {
    const [type, id] = [normalizeNodeType(storedType), normalizeNodeId(storedId)];
    // An item may have entered the chain of custody, or left it, since it was linked.
    const itemType = ITEM_TYPES.includes(type) && itemTypeOf.get(id);
    // Other types skip the lookup, and an item that is gone isn't found; both keep the type they
    // were stored with. A link stored with `file` and 12 leads to `evidence_12` once
    // `nodeTypeOfItem` counts the item as evidence.
    return `${itemType ? nodeTypeOfItem(itemType) : type}_${id}`;
  };
}

/** Returns a function that reads every link as an edge, the oldest first. Its ends may be gone. */
export function createLinkReader(db: Database): () => GraphEdge[] {
  // The ids are random, so it is the `rowid` that gives the order in which links were made.
  const links = db.prepare<[], StoredLink & { readonly id: string; readonly notes: string | null }>(
    'SELECT * FROM case_entity_links ORDER BY rowid',
  );
  const nodeIdOf = createNodeFinder(db);
  // The statement is prepared once, but each call reads the table again and so sees links made in
  // the meantime.
  return () =>
    links.all().map((link) => ({
      source: nodeIdOf(link.source_type, link.source_id),
      target: nodeIdOf(link.target_type, link.target_id),
      label: link.relationship,
      type: 'manual',
      notes: link.notes ?? '',
      id: link.id,
      linkId: link.id,
    }));
}

const refuse = (error: string): Refusal => ({ ok: false, error });

export function createGraphLinks({ db, changeCase }: CaseUnit): GraphLinks {
  const insert = db.prepare<[StoredLink & { readonly id: string; readonly notes: string }]>(`
    INSERT INTO case_entity_links
      (id, case_id, source_type, source_id, target_type, target_id, relationship, notes)
    VALUES (:id, :case_id, :source_type, :source_id, :target_type, :target_id, :relationship, :notes)`);
  // Removal starts from a link id alone, while `changeCase` needs the case, so the owner is looked
  // up first.
  const ownerOf = db
    .prepare<[id: string], string>('SELECT case_id FROM case_entity_links WHERE id = ?')
    .pluck();
  // `RETURNING` hands back the row as it is deleted, which is all that is left to write the audit
  // entry from.
  const remove = db.prepare<[id: string], StoredLink>(
    'DELETE FROM case_entity_links WHERE id = ? RETURNING *',
  );
  const nameEnd = createEndNamer(db);

  /** Once the link is removed, only its audit rows tell whom it joined. */
  function auditMetaOf(linkId: string, link: StoredLink) {
    // Both ends are named from the side of the owning case, with the names that its records have
    // at this moment.
    const source = nameEnd(link.case_id, link.source_type, link.source_id);
    const target = nameEnd(link.case_id, link.target_type, link.target_id);
    return {
      summary: `${source} ${link.relationship || DEFAULT_RELATIONSHIP} ${target}`,
      linkId,
      sourceType: link.source_type,
      sourceId: link.source_id,
      targetType: link.target_type,
      targetId: link.target_id,
    };
  }

  return {
    createGraphLink(request, actor) {
      const given = readRecord(request);
      const caseId = readId(given.caseId);
      const resolve = createGraphNodeResolver({ db });
      // A missing case is refused here. An archived one exists, gets past this line, and makes
      // `changeCase` throw.
      if (!resolve('case', caseId).exists) return refuse('The active case no longer exists.');
      return changeCase<ReturnType<GraphLinks['createGraphLink']>>(
        caseId,
        actor,
        { category: 'Link Analysis' },
        () => {
          const source = resolve(given.sourceType, given.sourceId);
          const target = resolve(given.targetType, given.targetId);
          const refusal = findRefusal(caseId, source, target);
          // Without a message or meta, a refusal leaves no entry in the audit log.
          if (refusal) return { result: refuse(refusal) };
          const id = randomUUID();
          // The ends are stored as the resolver returns them, not as they were given: `Person_1`
          // becomes `person` and `1`. That keeps one spelling for each record in the table.
          const link = {
            case_id: String(caseId),
            source_type: source.type,
            source_id: source.id,
            target_type: target.type,
            target_id: target.id,
            relationship: cutText(readText(given.relationship), 100) || DEFAULT_RELATIONSHIP,
          };
          insert.run({ ...link, id, notes: cutText(readText(given.notes), 500) });
          return {
            result: { ok: true, id },
            message: `Manual link created: ${link.relationship}`,
            meta: auditMetaOf(id, link),
          };
        },
      );
    },

    deleteGraphLink(givenId, actor) {
      const id = readText(givenId);
      if (!id) return refuse('Missing linkId.');
      const owner = ownerOf.get(id);
      if (!owner) return refuse('Link not found.');
      // The owner's id is stored as text, and `changeCase` takes a number.
      return changeCase(Number(owner), actor, { category: 'Link Analysis' }, () => {
        const link = remove.get(id);
        // The link was there a moment ago. Throwing keeps a removal that didn't happen from being
        // reported and audited.
        if (!link) throw new Error('Link could not be removed.');
        return {
          result: { ok: true } as const,
          message: `Manual link removed: ${link.relationship || DEFAULT_RELATIONSHIP}`,
          meta: auditMetaOf(id, link),
        };
      });
    },
  };
}

/**
 * Returns the reason against a link, or undefined if it may be made. Existence comes first, so the
 * later checks only compare ends that were found.
 */
function findRefusal(caseId: number, source: LinkEnd, target: LinkEnd): string | undefined {
  const isOneItem = ITEM_TYPES.includes(source.type) && ITEM_TYPES.includes(target.type);
  if (!source.exists || !target.exists) {
    return 'One or both linked nodes no longer exist. Refresh Link Analysis and try again.';
  }
  // An id alone doesn't make two ends the same: `person_1` and `case_1` may be linked, `file_12`
  // and `evidence_12` may not.
  if (source.id === target.id && (source.type === target.type || isOneItem)) {
    return 'A node cannot be linked to itself.';
  }
  // A record can be in several cases, as a tag is, so an end has a list of them. For case 1, a
  // person of case 1 and one of case 2 will do, but not two people of case 2.
  if (![source, target].some((end) => end.caseIds.includes(caseId))) {
    return 'At least one linked node must belong to the active case.';
  }
  return undefined;
}

/**
 * Returns a function that tells what the record at a link's end is called now. One of another case isn't named: that case
 * may be none of the reader's business.
 */
function createEndNamer(db: Database) {
  const nodeIdOf = createNodeFinder(db);
  const reader = createRecordReader(db);
  const nameApart = createNamesakeReader(db);
  // Left empty, so that naming an end needn't wait for a search through everyone in the workspace.
  const connections = { cases: new Map(), casesOf: new Map(), people: new Map() };

  return (caseId: string, storedType: string, storedId: string): string => {
    const nodeId = nodeIdOf(storedType, storedId);
    const [type] = splitNodeId(nodeId);
    const records = createRecords();
    // Phones and e-mail addresses have no record of their own, so `addNodes` would find nothing.
    // The people of the owning case are read instead, and the node comes from whoever has that
    // number or address.
    if (type === 'phone' || type === 'email') reader.addCases(records, [Number(caseId)], ['person']);
    else reader.addNodes(records, [nodeId]);
    // This has to happen before the graph is built, or a caption could tell something of another
    // case. A tag comes with a row for each of its cases, and keeps just the one of this case.
    // Deleting from a Map while going through it is allowed.
    for (const rows of Object.values(records)) {
      for (const [key, row] of rows) if (row.case_id !== Number(caseId)) rows.delete(key);
    }
    // There is no node if no row of the owning case leads to it, and the general wording below is
    // used.
    const node = buildGraph(records, connections).nodes.get(nodeId);
    const [named] = node ? nameApart([node], connections) : [];
    if (named) return shortenMiddle(named.label); // Its end has the number.
    if (type === 'case') return 'another case';
    return `${type === 'person' ? 'somebody' : 'something'} of another case`;
  };
}
