/*
 * Applies a patch to a case: texts, references, loss figures, vehicles and organisations in one
 * step. `updateCase` runs inside `changeCase`; it first reads the stored row and refuses what is
 * outdated or not allowed, then works out the new columns, and writes last. The helpers for
 * vehicles and organisations return their results together with a `moveLinks` step, which waits
 * until it is certain that something will be stored. Throughout, a null column means "leave as it
 * is". Without a difference nothing is written or logged, but the caller still gets the lists and
 * their revisions.
 */
import type { CaseBundleCase, CaseOrganisation } from '../../shared/cases/case-bundle.ts';
import { applyListChange, readListChange, splitReferences } from '../../shared/cases/list-change.ts';
import type { MergeOutcome } from '../../shared/cases/note-merge.ts';
import { QelNoteTemplateScaffold } from '../../shared/note-templates.ts';
import { LOSS_LABELS } from '../../shared/reports/loss-impact-summary.ts';
import { holdsPart } from '../../shared/text.ts';
import { assertPayloadLimits } from '../../shared/values/payload-limits.ts';
import { isRecord, readList, readRecord, readText, sentText } from '../../shared/values/read.ts';
import { wordAuditValue } from '../../shared/workstream/audit-timeline.ts';
import { targetPathKey } from '../../utils/files/index.ts';
import type { Conflict } from '../changed-meanwhile.ts';
import { reconcileEdits } from '../concurrent-edits.ts';
import { readJsonList } from '../json-columns.ts';
import { createMapLinks } from '../maps/map-links.ts';
import { createCodeNames } from '../settings/code-names.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import { withExcerpts } from '../workstream/audit-log.ts';
import {
  buildCaseUpdateLogMessage,
  CASE_PATCH_FIELDS,
  CASE_PATCH_REFERENCES,
  collectCasePatchChanges,
  withoutUnchanged,
} from './case-change-audit.ts';
import type { CaseLifecycle } from './case-lifecycle.ts';
import { CASE_DEFAULTS, refuseArchivedStatus, refuseReversedIncident, statusKey } from './case-rules.ts';
import type { CaseRow } from './case-statements.ts';
import { applyEntryChange } from './embedded-changes.ts';
import { createEmbeddedLinks } from './embedded-links.ts';
import { identityOf, nameOldTexts, revisionOf } from './embedded-records.ts';
import { readCaseLossImpact, refuseNegative } from './loss-impact.ts';
import { assignOrganisationIdentities, identifyOrganisations } from './organisation-identity.ts';
import { normalizeVehicleIdentities, reconcileVehiclePatch, type StoredVehicle } from './vehicle-identity.ts';

interface DroppedPhoto {
  readonly filePath: string;
  /** The vehicle that had it. */
  readonly entityKey: string;
}

/**
 * The lists and their revisions are present when the patch has sent them, and `refs` when a
 * reference came as a `ListChange`. `hasConflict` is true as soon as one of the two lists reports
 * a conflict.
 */
export interface CaseUpdateResult extends MergeOutcome {
  /** Photos that no vehicle has any more; their files are still there. */
  readonly droppedVehiclePhotos: readonly DroppedPhoto[];
  /** The stored text of each reference field that was sent as a `ListChange`. */
  readonly refs?: Partial<CaseBundleCase['refs']>;
  /** The stored lists, with the identities that this update assigned. */
  readonly vehicles?: readonly StoredVehicle[];
  /**
   * Send it back as `expectedVehiclesRevision` with the next change; the one from before this
   * update no longer fits once the vehicles have changed.
   */
  readonly vehiclesRevision?: string;
  readonly orgs?: readonly CaseOrganisation[];
  readonly orgsRevision?: string;
}

export interface CaseUpdate {
  /** Members that the patch lacks stay as they are; a list replaces the whole stored one, an `EntryChange` one entry. */
  updateCase(caseId: number, patch: unknown): CaseUpdateResult;
}

/**
 * Holds whatever the caller sent, so members are unknown until a reader such as `sentText` or
 * `readRecord` has been over them.
 */
type Patch = Readonly<Record<string, unknown>>;

/** A patch that contains any of these, even unchanged, is refused for a case under review or on hold. */
const PROTECTED_MEMBERS = ['vehicles', 'orgs', 'lossImpact', 'refs'];

export function createCaseUpdate(
  unit: CaseUnit,
  { updateRetentionDueDates }: Pick<CaseLifecycle, 'updateRetentionDueDates'>,
): CaseUpdate {
  const { db, statements, changeCase, changedMeanwhile } = unit;
  const { keepRecordNames } = createMapLinks(unit);
  const links = createEmbeddedLinks(db);
  const { nameOfCode, withCodeNames } = createCodeNames(unit);
  // A statement of its own, because `stmtUpdateCase` doesn't cover `closed_at` and a null there
  // would mean "keep", while reopening has to clear the column.
  const setClosedAt = db.prepare<[closedAt: string | null, id: number]>(
    'UPDATE cases SET closed_at = ? WHERE id = ?',
  );
  const countDrafts = db
    .prepare<[caseId: number], number>(
      "SELECT count(*) FROM case_statements WHERE case_id = ? AND status = 'draft'",
    )
    .pluck();

  // Keep the order: each refusal of this method comes before `keepRecordNames`, where the writing
  // starts. A check placed further down would run after links have already moved.
  function updateCase(caseId: number, given: unknown): CaseUpdateResult {
    const patch = readRecord(given);
    // Asks whether a member is there and not what it holds, so `lossImpact: null` or an empty
    // `refs` is enough to be refused on hold.
    const requireEditable = PROTECTED_MEMBERS.some((member) => patch[member] !== undefined);
    return changeCase(caseId, readText(patch.actor), { category: 'Case', requireEditable }, (now) => {
      refuseArchivedStatus(patch.status);
      const row = statements.stmtGetCase.get(caseId) as CaseRow;
      refuseUnseen(row, patch);
      const vehicles = changeVehicles(row, patch);
      const orgs = changeOrganisations(row, patch);
      const sent = sentTexts(CASE_PATCH_FIELDS, patch);
      // Most cases have one text for both, and the case report prints the description.
      const isOneText = (row.description ?? '') === (row.title ?? '');
      // If title and description are both "Theft" and the title "Fire" is sent alone, both become
      // "Fire". A description that is sent wins, and one that differed before stays.
      const fields = { ...sent, description: sent.description ?? (isOneText ? sent.title : null) };
      const mergedRefs = mergeReferences(row, readRecord(patch.refs));
      // The merged texts must come second in the spread, to replace the `ListChange` records that
      // `patch.refs` still has in their place.
      const refs = sentTexts(CASE_PATCH_REFERENCES, { ...readRecord(patch.refs), ...mergedRefs });

      const wasClosed = statusKey(row.status) === 'closed';
      const isClosed = statusKey(fields.status ?? row.status) === 'closed';
      // Asked at the moment of closing alone. A case that is closed already can be saved even if
      // its conclusion has since been lost.
      if (isClosed && !wasClosed) refuseUnfinished(caseId);
      // A time that wasn't sent is taken from the row, so a new start is compared with the stored
      // end. If neither is sent there is no check, and old times can't block a change of the
      // title.
      if (fields.incidentStartAt !== null || fields.incidentEndAt !== null) {
        refuseReversedIncident(
          fields.incidentStartAt ?? row.incident_start_at,
          fields.incidentEndAt ?? row.incident_end_at,
        );
      }
      const lossImpact =
        patch.lossImpact == null ? null : readCaseLossImpact(db, caseId, changeLoss(row, patch));

      // The lists from the helpers replace the stored columns here, as they already have
      // identities. Otherwise the mere giving of identities would look like a change.
      const before = { ...row, ...vehicles?.before, ...orgs?.before };
      const changes = collectCasePatchChanges(before, {
        ...fields,
        refs,
        lossImpact,
        vehicles: vehicles?.result.vehicles,
        orgs: orgs?.result.orgs,
      }).map((change) => withCodeNames(change.field, change));
      // Goes through the collected changes and not through all the stored figures.
      for (const { field, after } of changes) if (field.startsWith('lossImpact.')) refuseNegative(after);
      const columns = {
        ...columnsOf(CASE_PATCH_FIELDS, fields),
        ...columnsOf(CASE_PATCH_REFERENCES, refs),
        vehicles_json: vehicles ? JSON.stringify(vehicles.result.vehicles) : null,
        orgs_json: orgs ? JSON.stringify(orgs.result.orgs) : null,
        loss_impact_json: lossImpact && JSON.stringify(lossImpact),
      };
      // The spreads come last so that the vehicles' own `droppedVehiclePhotos` replaces the empty
      // list; an undefined helper result adds nothing.
      const result = {
        droppedVehiclePhotos: [],
        hasConflict: [vehicles, orgs].some((list) => list?.hasConflict),
        ...(mergedRefs && { refs: mergedRefs }),
        ...vehicles?.result,
        ...orgs?.result,
      };
      // A difference that the summary has no words for, such as a new order, still needs its audit row.
      const message = buildCaseUpdateLogMessage(changes) || (differs(before, columns) && 'Case updated');
      if (!message) return { result };

      // Has to run while the stored lists and the links are still the old ones.
      if (vehicles || orgs) keepRecordNames(caseId);
      vehicles?.moveLinks();
      orgs?.moveLinks();
      statements.stmtUpdateCase.run({ id: caseId, updated_at: now, ...columns });
      if (isClosed !== wasClosed) {
        // Comes after the new status has been stored and before the due dates.
        // `updateRetentionDueDates` is given just the id, so status and closing time must be in
        // the row by then.
        setClosedAt.run(isClosed ? now : null, caseId);
        updateRetentionDueDates(caseId);
      }
      return { result, message, meta: withExcerpts({ changes: changes.map(withoutUnchanged) }) };
    });
  }

  /** Refuses a change of fields that don't say any more what its user saw. */
  function refuseUnseen(row: CaseRow, patch: Patch): void {
    const expected = readRecord(patch.expected);
    // An empty column stands for its default, since that is what the user will have been shown.
    const storedIn = (column: (typeof CASE_PATCH_FIELDS)[number][1]) =>
      row[column] || CASE_DEFAULTS[column] || '';
    // A field passes if no expected value was sent, if it still says what was shown, or if it
    // already says what the patch wants. Shown "Theft", stored "Arson" and sent "Arson" is no
    // conflict.
    const unseen = CASE_PATCH_FIELDS.filter(([member, column]) => {
      const shown = sentText(expected[member]);
      return shown !== null && ![shown, sentText(patch[member])].includes(storedIn(column));
    });
    if (!unseen.length) return;
    const conflicts = unseen.map(([, column, label], place) => {
      const value = nameOfCode(column, storedIn(column)) || wordAuditValue(storedIn(column));
      return { what: `${place ? 'its' : "The case's"} ${label} is now “${value}”`, field: column };
    });
    // The callback picks the log entries that explain a conflict: same field, and a logged text
    // that is part of the stored one. Equality would miss long texts, which are logged as
    // excerpts.
    throw changedMeanwhile(row.id, conflicts, ({ meta }, column) =>
      readList(meta.changes).some((change) => {
        const { field, after } = readRecord(change);
        return (
          field === column &&
          unseen.some(([, one]) => one === column && holdsPart(storedIn(one), readText(after)))
        );
      }),
    );
  }

  /** Returns the figures to store: the stored ones with those of the patch. */
  function changeLoss(row: CaseRow, patch: Patch): Patch {
    const stored = readRecord(JSON.parse(row.loss_impact_json || '{}'));
    const edits = readRecord(patch.lossImpact);
    const { lossImpact: shown } = readRecord(patch.expected);
    // Without the figures that the user saw there is nothing to compare, so those of the patch
    // replace the stored ones and the rest stay.
    if (!shown) return { ...stored, ...edits };
    const refusal = (conflicts: readonly Conflict[]) =>
      changedMeanwhile(row.id, conflicts, ({ meta }, figure) =>
        readList(meta.changes).some((change) => readRecord(change).field === `lossImpact.${figure}`),
      );
    const nameOf = () => 'Loss & Impact';
    // Both sides are turned into numbers first, so a figure that is missing on one side and 0 on
    // the other doesn't pass for a colleague's change.
    const figures = {
      stored: asFigures(stored),
      shown: asFigures(readRecord(shown)),
      edits,
      nameOf,
      refusal,
    };
    return { ...stored, ...reconcileEdits(figures).edits };
  }

  /** A patch with the change of one vehicle as the patch with the whole list that comes of it. */
  function withAllVehicles(row: CaseRow, patch: Patch): MergeOutcome & { readonly patch: Patch } {
    if (!isRecord(patch.vehicles)) return { patch, hasConflict: false };
    const stored = normalizeVehicleIdentities(readStoredVehicles(row));
    const list = { caseId: row.id, column: 'vehicles_json', stored } as const;
    const { entries: vehicles, hasConflict } = applyEntryChange(list, patch.vehicles, changedMeanwhile);
    // A vehicle that is missing from a whole list must be named as removed, along with the current
    // revision. The change of one entry has neither, so both are derived from the list just read.
    const removedVehicleIds = stored.map(identityOf).filter((id) => !vehicles.map(identityOf).includes(id));
    const expectedVehiclesRevision = revisionOf(stored);
    return { patch: { vehicles, removedVehicleIds, expectedVehiclesRevision }, hasConflict };
  }

  /** Returns the vehicles to store, and the step that moves their links along with them. */
  function changeVehicles(row: CaseRow, given: Patch) {
    const { patch, hasConflict } = withAllVehicles(row, given);
    // Read before looking at the patch, so unreadable vehicles stop an update that has just a new
    // title, too.
    const stored = readStoredVehicles(row);
    if (patch.vehicles === undefined) {
      if (patch.expectedVehiclesRevision === undefined && patch.removedVehicleIds === undefined) return;
      throw new Error(
        'Vehicle removal requires the complete vehicle collection. Reload the case before saving.',
      );
    }
    const { current, values, removedIds } = reconcileVehiclePatch(patch.vehicles, stored, patch);
    // `current` keeps the stored order, so the index is the place by which old links know a
    // vehicle: the second one is 1.
    const places = current.map(({ _qelEntityId }, place) => [place, _qelEntityId] as const);

    // Goes by path over all the vehicles that remain. A photo that two vehicles share is not
    // dropped when one of them goes.
    const kept = new Set(values.map(photoKey));
    const dropped = current.filter((vehicle) => photoKey(vehicle) && !kept.has(photoKey(vehicle)));
    return {
      hasConflict,
      // Naming comes before removing: links of an old vehicle still go by its place, and a removal
      // by identity would miss them. Vehicles that had an identity before are left out, as their
      // links use it already.
      moveLinks() {
        links.nameByIdentity(
          'vehicle',
          row.id,
          new Map(places.filter(([place]) => !identityOf(stored[place]))),
        );
        links.removeLinks('vehicle', row.id, removedIds);
      },
      before: { vehicles_json: JSON.stringify(current) },
      result: {
        vehicles: values,
        vehiclesRevision: revisionOf(values),
        droppedVehiclePhotos: dropped.map(({ photoOriginalPath, _qelEntityId }) => ({
          filePath: readText(photoOriginalPath),
          entityKey: _qelEntityId,
        })),
      },
    };
  }

  function changeOrganisations(row: CaseRow, patch: Patch) {
    const known = nameOldTexts(readJsonList(row.orgs_json));
    const stored = identifyOrganisations(known);
    const list = { caseId: row.id, column: 'orgs_json', stored: stored.map(readRecord) } as const;
    const { entries: orgs, hasConflict } = isRecord(patch.orgs)
      ? applyEntryChange(list, patch.orgs, changedMeanwhile)
      : { entries: patch.orgs, hasConflict: false };
    // Anything that isn't a list, null included, leaves the organisations alone, whereas null for
    // the vehicles is refused.
    if (!Array.isArray(orgs)) return;
    // Compared with the list before identities are assigned, unlike `stored` above. The revision
    // is optional; without one the new list is taken as it comes.
    if (patch.expectedOrgsRevision !== undefined && patch.expectedOrgsRevision !== revisionOf(known)) {
      throw new Error('Organisation details changed. Reload the case before saving.');
    }
    const { values, storedIds, removedIds } = assignOrganisationIdentities(orgs, stored);
    return {
      hasConflict,
      moveLinks() {
        // The entries are pairs of old place and identity. As with the vehicles, links must have
        // their new ids before those of removed organisations can be found.
        links.nameByIdentity('organisation', row.id, new Map(storedIds.entries()));
        links.removeLinks('organisation', row.id, removedIds);
      },
      before: { orgs_json: JSON.stringify(stored) },
      result: { orgs: values as readonly CaseOrganisation[], orgsRevision: revisionOf(values) },
    };
  }

  /** A case can be closed only with a conclusion and without draft statements. */
  function refuseUnfinished(caseId: number): void {
    // A case without a notes row gives undefined here and is refused like one with an empty
    // conclusion.
    const conclusion = statements.stmtGetNotes.get(caseId)?.conclusion;
    if (!QelNoteTemplateScaffold.hasSubstantiveConclusion(conclusion)) {
      throw new Error('A substantive conclusion is required before closing the case.');
    }
    const drafts = countDrafts.get(caseId) ?? 0;
    if (drafts) {
      const noun = drafts === 1 ? 'Statement' : 'Statements';
      throw new Error(`Finalize or void ${drafts} draft ${noun} before closing the case.`);
    }
  }

  return { updateCase };
}

/** Returns the new text of each reference field that was sent as a `ListChange`; undefined if there is none. */
function mergeReferences(row: CaseRow, given: Patch): Partial<CaseBundleCase['refs']> | undefined {
  // A reference sent as plain text gives no entry here and is handled by `sentTexts` instead. With
  // "P-1, Theirs" stored, adding P-2 and removing P-1 gives "Theirs, P-2".
  const merged = CASE_PATCH_REFERENCES.flatMap(([field, column]) => {
    const change = readListChange(given[field]);
    return change ? [[field, applyListChange(splitReferences(row[column] ?? ''), change).join(', ')]] : [];
  });
  const refs = Object.fromEntries(merged);
  assertPayloadLimits({ refs }); // Single references add up.
  return merged.length ? refs : undefined;
}

/**
 * An empty or null column is an empty list. Valid JSON that is no list, such as "{}", ends in the
 * same refusal as broken JSON.
 */
function readStoredVehicles({ vehicles_json }: CaseRow): readonly unknown[] {
  try {
    const vehicles: unknown = JSON.parse(vehicles_json || '[]');
    if (Array.isArray(vehicles)) return nameOldTexts(vehicles);
  } catch {
    // Refused below: saving over unreadable vehicles would lose them.
  }
  throw new Error('Stored vehicle details are invalid. Contact support before saving.');
}

/** A null column stays as it is; an empty text equals a missing value. */
const differs = (stored: Patch, columns: Readonly<Record<string, string | null>>): boolean =>
  Object.entries(columns).some(([column, value]) => value !== null && value !== (stored[column] ?? ''));

/** A figure that was never entered is 0. */
const asFigures = (record: Patch): Patch =>
  Object.fromEntries(Object.keys(LOSS_LABELS).map((figure) => [figure, Number(record[figure]) || 0]));

const photoKey = ({ photoOriginalPath }: StoredVehicle): string => targetPathKey(readText(photoOriginalPath));

/**
 * Each entry is the patch member, its column and the label used in messages.
 */
type Fields<Member extends string, Column extends string> = readonly (readonly [Member, Column, string])[];
type Texts<Key extends string> = { readonly [K in Key]: string | null };

/**
 * Gives each listed member an entry, with null for one that wasn't sent; `columnsOf` passes that
 * null on, so the column keeps its value.
 */
const sentTexts = <Member extends string>(fields: Fields<Member, string>, patch: Patch) =>
  Object.fromEntries(fields.map(([member]) => [member, sentText(patch[member])])) as Texts<Member>;

const columnsOf = <Member extends string, Column extends string>(
  fields: Fields<Member, Column>,
  texts: Texts<Member>,
) => Object.fromEntries(fields.map(([member, column]) => [column, texts[member]])) as Texts<Column>;
