/*
 * Handles the requests about the building plans of a map: import, revise, activate, deactivate,
 * switch the view, and display. Changes go through the case database and are answered with the map
 * state that results. An import is the long one: it notes the map's context, waits for the user's
 * file, and publishes only if that context still holds. Revising never touches the image, it
 * publishes a new placement for the one already stored.
 */
import { pathToFileURL } from 'node:url';
import { readMapPlanPlacement } from '../../db/maps/map-plan-row.ts';
import type { QelDb } from '../../db/qel-db.ts';
import type { MapPlanRevision } from '../../shared/cases/map-records.ts';
import { mapChannels } from '../../shared/channels/maps.ts';
import { QelError } from '../../shared/errors.ts';
import { readId, readRecord, readText } from '../../shared/values/read.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { resolveDialogOwnerWindow } from '../outputs/dialog-owner.ts';
import { type ExportContext, guardExport } from '../outputs/export-guard.ts';
import { importMapPlan } from './import-plan.ts';
import { answerMapState } from './map-state-answer.ts';
import { verifyMapPlanArtifact } from './plan-source.ts';

const workspaceChanged = () =>
  new QelError(
    'FILE_JOB_RESOURCE_CHANGED',
    'The workspace changed before the building plan could be published.',
  );

const PLAN_DIALOG = {
  title: 'Import Building Plan',
  choose: 'file',
  filters: [{ name: 'Building Plan Images', extensions: ['jpg', 'jpeg', 'png'] }],
} as const;

/**
 * Searches only the given case and map workspace, so the id of a revision that belongs elsewhere
 * is reported as not found.
 */
function findRevision(db: QelDb, given: { readonly [name: string]: unknown }): MapPlanRevision {
  const revisions = db.listMapPlanRevisions(readId(given.caseId), readText(given.workspaceId));
  const found = revisions.find(({ id }) => id === readText(given.revisionId));
  if (!found) throw new Error('Building plan revision was not found in this case.');
  return found;
}

/** The building plans of a map workspace. */
export function registerMapPlanHandlers(
  context: ExportContext & Pick<IpcHandlerContext, 'attach' | 'shell'>,
): void {
  const { attach, caseDb, dataDir, shell } = context;

  attach(mapChannels, {
    'caseMapPlans:getDisplay': async (given, { request }) => {
      const revision = findRevision(caseDb.ensureDb(), given);
      const { filePath, sha256, bytes, mime } = await verifyMapPlanArtifact(dataDir, revision);
      // Access is granted only after the stored file has been verified against its revision. The
      // other way round, the window could read an image that fails the check.
      request.window.grantFile(filePath);
      const url = pathToFileURL(filePath).href;
      return { ok: true, revisionId: revision.id, url, sha256, sizeBytes: bytes.length, mime };
    },

    'caseMapPlans:import': (given, call) =>
      guardExport(
        context,
        call,
        async (guard) => {
          const { db } = guard;
          const caseId = readId(given.caseId);
          const payload = readRecord(given.payload);
          const placement = { ...readMapPlanPlacement(payload), alignedOnMap: false }; // Nobody has moved it yet.
          // Taken before the dialog opens, because it is the state that the user saw when choosing
          // to import. Read afterwards, it would already contain a colleague's changes and the
          // comparison would find nothing.
          const before = db.getMapPlanContext(caseId, readText(payload.workspaceId));
          const owner = resolveDialogOwnerWindow(shell, call.request);
          const [sourcePath] = (await shell.dialogs.showOpenDialog(PLAN_DIALOG, owner)).filePaths;
          if (!sourcePath) return { ok: false, canceled: true };
          const { workspaceId } = before;
          // Adds the comparison with the noted context to the guard's own checks, and
          // importMapPlan receives this extended guard.
          const unchanged = guard.withCheck(() => db.assertMapPlanContext(caseId, before));
          // Checks at once after the dialog, so that an import which can no longer be published
          // stops before the file is handled.
          await unchanged.revalidate();
          await importMapPlan(unchanged, { caseId, workspaceId, sourcePath, placement }, shell);
          return answerMapState(caseId, db.getMapState(caseId, workspaceId));
        },
        workspaceChanged,
      ),

    'caseMapPlans:revise': (given, { actor }) => {
      const db = caseDb.ensureDb();
      const caseId = readId(given.caseId);
      const source = findRevision(db, given);
      const { planId, workspaceId } = source;
      // If the plan is active, its active revision is the base, even when the page names an older
      // one. With revision 2 active and a patch sent for revision 1, revision 3 takes the values
      // of 2 wherever the patch is silent.
      const { activePlan } = db.getMapState(caseId, workspaceId);
      // Another user may have saved the plan since the page showed it.
      const newest = activePlan?.planId === planId ? activePlan : source;
      // The patch is spread last and so wins. The merged record is read as a whole, which puts the
      // patched values through the same checks as an import.
      const placement = readMapPlanPlacement({ ...newest, ...readRecord(given.patch) });
      db.publishMapPlanRevision(caseId, { workspaceId, planId, placement, source, actor });
      return answerMapState(caseId, db.getMapState(caseId, workspaceId));
    },

    'caseMapPlans:activate': ({ caseId, revisionId, workspaceId }, { actor }) => {
      const change = { workspaceId: readText(workspaceId), actor };
      const id = readId(caseId);
      return answerMapState(id, caseDb.ensureDb().activateMapPlanRevision(id, readText(revisionId), change));
    },

    'caseMapPlans:deactivate': ({ caseId, workspaceId }, { actor }) => {
      const change = { workspaceId: readText(workspaceId), actor };
      return answerMapState(readId(caseId), caseDb.ensureDb().deactivateMapPlan(readId(caseId), change));
    },

    'caseMapPlans:setView': ({ caseId, enabled, workspaceId }, { actor }) => {
      // The value of enabled is passed on as it came. Text such as 'true' is not converted here,
      // and the request is refused.
      const change = { workspaceId: readText(workspaceId), actor, enabled };
      return answerMapState(readId(caseId), caseDb.ensureDb().setMapPlanView(readId(caseId), change));
    },
  });
}
