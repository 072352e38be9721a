/** Reads everything that a package prints or lists, at one moment. */
import type { QelDb } from '../../../db/qel-db.ts';
import { isChainOfCustodyEvidence } from '../../../shared/evidence/item-types.ts';
import { coveredBy } from '../../../shared/packages/covered-items.ts';
import { findCaseConnections } from '../../graph/read-graph.ts';
import { collectPackageRetainedOriginals } from '../../outputs/originals/package-retained-originals.ts';
import { buildReportOriginalInventory } from '../../outputs/originals/report-original-inventory.ts';
import { readCaseLog } from '../../outputs/read-case-log.ts';
import { getReportExportBuilderContext } from '../../reports/case-report/builder-context.ts';
import {
  caseChanged,
  type ExportedCase,
  type FullExportContext,
  type PreparedExport,
} from './export-state.ts';
import { failLinkAnalysis } from './parts/link-analysis.ts';
import { planPackage, readBundle } from './prepare-export.ts';
import { retainedAreas } from './retained-areas.ts';

/**
 * What needs awaiting comes first: the connections, the log and a new check of the guard. One
 * transaction then reads the rest, and the inventory, which is still a promise when the
 * transaction ends, is awaited after it.
 */
export async function readExportedCase(
  context: Pick<FullExportContext, 'exportPlanning'>,
  prepared: PreparedExport,
): Promise<ExportedCase> {
  const { requested } = prepared;
  const { db, dataDir, evidenceRoot } = prepared.guard;
  const caseId = prepared.bundle.case.id;
  // Reads all cases in a worker, so it can't be part of the transaction.
  const connections = requested.linkAnalysis ? await findCaseConnections(db).catch(failLinkAnalysis) : null;

  // Awaiting this gives a function, not the entries. It is called inside the transaction below,
  // together with the other reads of the case.
  const readLog = await readCaseLog(db, caseId);
  await prepared.guard.revalidate();

  // The callback must stay synchronous: an `await` between the reads would let other code of this
  // process run in the middle of them.
  const exported = db.runTransaction(() => {
    // This value is the baseline for the extended guard: once a later read differs from it, the
    // added check throws `caseChanged()`.
    const identity = db.readCaseIdentity(caseId);
    const guard = prepared.guard.withCheck(() => {
      if (db.readCaseIdentity(caseId) !== identity) throw caseChanged();
    });
    const bundle = { ...readBundle(db, caseId), logs: readLog() };
    // Without `evidenceCoc` the list is empty, and so is the `custody` map built from it.
    const custodyItems = requested.evidenceCoc ? bundle.evidence.filter(isChainOfCustodyEvidence) : [];
    const scope = { db, caseId, dataRoot: dataDir };
    const areas = retainedAreas({ ...scope, evidenceRoot }, requested);
    const retained = collectPackageRetainedOriginals({ ...scope, areas, assertCurrent: guard.assertCurrent });
    // The order of the entries matters: the new plan, bundle and guard come after `...prepared`
    // and so replace what the preparation had read earlier.
    return {
      ...prepared,
      ...planPackage(context, db, bundle),
      bundle,
      guard,
      readAt: new Date(),
      custody: new Map(custodyItems.map(({ id }) => [id, readCustody(db, caseId, id)])),
      documentTypes: db.getSetting('doc_types'),
      reportContext: getReportExportBuilderContext(db, caseId),
      graph: connections && db.getCaseGraph(caseId, connections),
      retained,
      // Last, since nobody would hear of its failure if the transaction failed after it.
      inventory: buildReportOriginalInventory({
        ...scope,
        assertOwner: retained.assertCurrent,
        selection: {
          evidenceIds: bundle.evidence
            .filter(coveredBy(requested))
            .map(({ id }) => id)
            .sort((one, other) => one - other),
          entities: requested.files || requested.report ? 'all' : [],
        },
        refusedChanges: 'originals',
      }),
    };
  });
  // A failed inventory rejects here, after the transaction has ended. The spread puts the finished
  // inventory in the place of its promise.
  return { ...exported, inventory: await exported.inventory };
}

/**
 * An item without a report row stops the export, so its custody is never listed with a gap.
 */
function readCustody(db: QelDb, caseId: number, evidenceId: number) {
  const row = db.readCustodyReportRow({ caseId, evidenceId });
  if (!row) throw caseChanged();
  return { row, events: db.listCustodyEvents(evidenceId) };
}
