import { UNTITLED_CASE } from '../../shared/cases/case-title.ts';
import { caseNotFound, QelError } from '../../shared/errors.ts';
import { readText, sentText } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import { EVIDENCE_LAYOUT_FOLDER_NAMES } from '../../utils/storage/managed-layout.ts';
import {
  CASE_IDENTITY_INVALID,
  findManagedCaseIdentityCollision,
  normalizeManagedCaseIdentity,
} from '../../utils/storage/managed-names.ts';
import { describeFields } from '../concurrent-edits.ts';
import { insertMapWorkspace } from '../maps/map-workspaces.ts';
import { createCodeNames } from '../settings/code-names.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { withExcerpts } from '../workstream/audit-log.ts';
import type { ActiveCase } from './active-case.ts';
import { collectCasePatchChanges } from './case-change-audit.ts';
import { CASE_NUMBER_KEY } from './case-number-key.ts';
import { refuseArchivedStatus, refuseReversedIncident } from './case-rules.ts';

/** A new case as the page submits it. */
export interface NewCase {
  /** Set by the host, never by the page. */
  readonly actor?: string;
  readonly caseNo: string;
  readonly title?: unknown;
  readonly description?: unknown;
  readonly type?: unknown;
  readonly priority?: unknown;
  readonly status?: unknown;
  readonly investigator?: unknown;
  readonly secondaryInvestigator?: unknown;
  readonly finalReviewer?: unknown;
  readonly locationCode?: unknown;
  readonly classificationCode?: unknown;
  readonly incidentStartAt?: unknown;
  readonly incidentEndAt?: unknown;
  readonly reportedAt?: unknown;
}

interface NumberedCase {
  readonly id: number;
  readonly case_no: string;
}

export interface CaseCreation {
  /** Returns the id. The new case has its notes and its first incident map, and its creator works in it. */
  createCase(given: NewCase): number;
  /** Before files go into the case's folder: refuses a case that would share it with another. */
  assertCaseStorageIdentityUnique(caseId: number): NumberedCase;
}

export function createCaseCreation(
  unit: CaseUnit,
  { setActiveCase }: Pick<ActiveCase, 'setActiveCase'>,
): CaseCreation {
  const { db, statements, runImmediateTransaction, addLog } = unit;
  const { withCodeNames } = createCodeNames(unit);
  const numberedCase = db.prepare<[id: number], NumberedCase>(
    "SELECT id, coalesce(case_no, '') AS case_no FROM cases WHERE id = ?",
  );
  // Indexed, because an import asks several times for each file. Numbers without a key are compared by `findCollision`.
  const similarCases = db.prepare<[key: string], NumberedCase>(
    `SELECT id, case_no FROM cases WHERE ${CASE_NUMBER_KEY} IN (?, '') ORDER BY id`,
  );
  const findCollision = (caseNo: string, exceptId?: number) =>
    findManagedCaseIdentityCollision(
      similarCases.all(normalizeManagedCaseIdentity(caseNo).key),
      caseNo,
      exceptId,
    );

  function createCase(given: NewCase): number {
    const { caseNo, key } = normalizeManagedCaseIdentity(given.caseNo);
    if (EVIDENCE_LAYOUT_FOLDER_NAMES.includes(key)) {
      throw new QelError(CASE_IDENTITY_INVALID, `Case number ${caseNo} is reserved for QEL's own folders.`);
    }
    const title = readText(given.title || given.description) || UNTITLED_CASE;
    const investigator = readText(given.investigator);
    const status = readText(given.status) || 'Active';
    refuseArchivedStatus(status);
    refuseReversedIncident(given.incidentStartAt, given.incidentEndAt);

    return runImmediateTransaction(() => {
      const other = findCollision(caseNo);
      if (other) {
        throw collision(
          `Case number conflicts with existing case ${other.case_no} under Windows storage rules.`,
        );
      }
      const now = isoNow();
      const priority = readText(given.priority) || 'MED';
      const { lastInsertRowid } = statements.stmtInsertCase.run({
        case_no: caseNo,
        title,
        description: readText(given.description),
        type: readText(given.type),
        priority,
        status,
        investigator,
        secondary_investigator: readText(given.secondaryInvestigator),
        final_reviewer: readText(given.finalReviewer),
        location_code: readText(given.locationCode),
        classification_code: readText(given.classificationCode),
        opened_at: now,
        updated_at: now,
        police_ref: '',
        legal_ref: '',
        complaint_ref: '',
        other_ref: '',
        vehicles_json: '[]',
        orgs_json: '[]',
        incident_start_at: sentText(given.incidentStartAt) || null,
        incident_end_at: sentText(given.incidentEndAt) || null,
        reported_at: sentText(given.reportedAt) || null,
        loss_impact_json: null,
      });
      const caseId = Number(lastInsertRowid);
      statements.stmtUpsertNotes.run({
        case_id: caseId,
        intake: '',
        investigation: '',
        conclusion: '',
        updated_at: now,
      });
      insertMapWorkspace(unit, {
        case_id: caseId,
        name: 'Incident Map 1',
        sort_order: 1,
        created_by: given.actor || investigator || 'System',
        created_at: now,
      });
      if (given.actor) setActiveCase(given.actor, caseId);
      const fields = collectCasePatchChanges({}, { ...given, title, priority, status })
        .map((change) => withCodeNames(change.field, change))
        .map(({ label, after, afterName = after }) => [label, afterName]);
      addLog({
        level: 'Audit',
        category: 'Case',
        caseId,
        actor: given.actor || investigator,
        message: `Case created: ${caseNo}`,
        meta: withExcerpts({ caseNo, title, ...describeFields(Object.fromEntries(fields)) }),
      });
      return caseId;
    });
  }

  function assertCaseStorageIdentityUnique(caseId: number): NumberedCase {
    const found = numberedCase.get(caseId);
    if (!found) throw caseNotFound();
    const other = findCollision(found.case_no, found.id);
    if (other) {
      throw collision(`Case ${found.case_no} conflicts with ${other.case_no} under Windows storage rules.`);
    }
    return found;
  }

  return { createCase, assertCaseStorageIdentityUnique };
}

const collision = (message: string) => new QelError('QEL_CASE_STORAGE_IDENTITY_COLLISION', message);
