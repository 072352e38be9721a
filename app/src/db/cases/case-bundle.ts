import type {
  CaseBundle,
  CaseBundleCase,
  CaseOrganisation,
  CaseVehicle,
} from '../../shared/cases/case-bundle.ts';
import { isoNow } from '../../shared/values/time.ts';
import type { LogRow } from '../../shared/workstream/audit-timeline.ts';
import { createEvidenceList } from '../evidence/evidence-list.ts';
import { readJsonList } from '../json-columns.ts';
import type { MapRepository } from '../maps/map-repository.ts';
import { withoutScene } from '../maps/map-state.ts';
import { packageRecord } from '../packages/package-records.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { END_OF_LOG } from '../workstream/audit-log.ts';
import { commentRecord, findingRecord, taskRecord } from '../workstream/entry-records.ts';
import type { CaseEntities } from './case-entities.ts';
import { closingTime } from './case-rules.ts';
import type { ShownCaseRow } from './case-statements.ts';
import type { CaseTags } from './case-tags.ts';
import { nameOldTexts, revisionOf } from './embedded-records.ts';
import type { LegacyEntities } from './legacy-entities.ts';
import { readCaseLossImpact } from './loss-impact.ts';
import { normalizeVehicleIdentities } from './vehicle-identity.ts';

export interface CaseBundleOptions {
  /** The map workspace to include. Defaults to the case's first one. */
  readonly mapWorkspaceId?: string | null;
  /** When false, parties carry only a flag that they have a photo. */
  readonly includeEntityPhotos?: boolean;
  /** When false, the list of evidence is empty. */
  readonly includeEvidence?: boolean;
  readonly startIso?: string;
  readonly endIso?: string;
  readonly limit?: number;
}

export interface CaseBundles {
  /** Null for a case that doesn't exist. */
  getCaseBundle(caseId: number, options?: CaseBundleOptions): CaseBundle | null;
}

type Needs = Pick<CaseEntities, 'listCaseAssets' | 'listCasePeople' | 'listCasePlaces' | 'listCaseAlarms'> &
  Pick<CaseTags, 'listCaseTags'> &
  Pick<MapRepository, 'listMapWorkspaces' | 'requireMapWorkspace' | 'readMap'> &
  LegacyEntities;

const MONTH = 30 * 24 * 60 * 60 * 1000;

export function createCaseBundles(unit: CaseUnit, needs: Needs): CaseBundles {
  const { db, statements } = unit;
  const listEvidence = createEvidenceList(unit);

  function getCaseBundle(caseId: number, options: CaseBundleOptions = {}): CaseBundle | null {
    needs.ensureNormalizedEntitiesReady();
    const newestLogId = unit.getNewestLogId(caseId); // First: a colleague may change the case during these reads.
    const row = statements.stmtGetCase.get(caseId);
    if (!row) return null;
    const mapWorkspace = needs.requireMapWorkspace(caseId, options.mapWorkspaceId);
    const { mapState, mapItems } = needs.readMap(caseId, mapWorkspace.id);
    const notes = statements.stmtGetNotes.get(caseId);
    return {
      case: readCase(row, options.includeEntityPhotos !== false),
      notes: {
        intake: notes?.intake ?? '',
        investigation: notes?.investigation ?? '',
        conclusion: notes?.conclusion ?? '',
      },
      tasks: statements.stmtListTasks.all(caseId).map(taskRecord),
      findings: statements.stmtListFindings.all(caseId).map(findingRecord),
      comments: statements.stmtListComments.all(caseId).map(commentRecord),
      mapWorkspace,
      mapWorkspaces: needs.listMapWorkspaces(caseId),
      mapItems,
      mapState: withoutScene(mapState),
      evidence: options.includeEvidence === false ? [] : listEvidence(caseId),
      packages: statements.stmtListPackages.all(caseId).map(packageRecord),
      logs: readLogs(caseId, options),
      newestLogId,
    };
  }

  function readLogs(caseId: number, { startIso, endIso, limit }: CaseBundleOptions): LogRow[] {
    const start = startIso || new Date(Date.parse(endIso || isoNow()) - MONTH).toISOString();
    return statements.stmtListLogsForCase.all(caseId, start, endIso || END_OF_LOG, limit || 300);
  }

  function readCase(row: ShownCaseRow, includePhotos: boolean): CaseBundleCase {
    const vehicles = normalizeVehicleIdentities(readJsonList(row.vehicles_json));
    const orgs = nameOldTexts(readJsonList(row.orgs_json));
    return {
      id: row.id,
      caseNo: row.case_no ?? '',
      title: row.title ?? '',
      description: row.description ?? '',
      type: row.type ?? '',
      priority: row.priority || 'MED',
      status: row.status || 'Active',
      archived: row.archived === 1,
      investigator: row.investigator ?? '',
      secondaryInvestigator: row.secondary_investigator ?? '',
      finalReviewer: row.final_reviewer ?? '',
      locationCode: row.location_code ?? '',
      classificationCode: row.classification_code ?? '',
      openedAt: row.opened_at ?? '',
      updatedAt: row.updated_at ?? '',
      closedAt: closingTime(row.status, row.closed_at, row.updated_at),
      archivedAt: row.archived_at ?? '',
      archiveDueAt: row.archive_due_at ?? '',
      purgeDueAt: (!row.has_file_on_legal_hold && row.purge_due_at) || '',
      incidentStartAt: row.incident_start_at ?? '',
      incidentEndAt: row.incident_end_at ?? '',
      reportedAt: row.reported_at ?? '',
      statementCount: row.statement_count,
      lossImpact: readCaseLossImpact(db, row.id),
      refs: {
        police: row.police_ref ?? '',
        legal: row.legal_ref ?? '',
        complaint: row.complaint_ref ?? '',
        other: row.other_ref ?? '',
      },
      tags: needs.listCaseTags(row.id),
      assets: needs.listCaseAssets(row.id, { includePhotos }),
      people: needs.listCasePeople(row.id, { includePhotos }),
      alarms: needs.listCaseAlarms(row.id, { includePhotos }),
      places: needs.listCasePlaces(row.id),
      vehicles: includePhotos ? vehicles : vehicles.map(withoutPhoto),
      vehiclesRevision: revisionOf(vehicles),
      orgs: orgs as readonly CaseOrganisation[],
      orgsRevision: revisionOf(orgs),
    };
  }

  return { getCaseBundle };
}

/** A vehicle without its thumbnail, which can be larger than the rest of the list. */
export const withoutPhoto = ({ photo, ...vehicle }: CaseVehicle): CaseVehicle => ({
  ...vehicle,
  hasPhoto: Boolean(photo || vehicle.photoOriginalPath),
});
