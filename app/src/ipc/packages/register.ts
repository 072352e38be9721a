import { packageChannels } from '../../shared/channels/packages.ts';
import { readId } from '../../shared/values/read.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { registerChosenZipHandlers } from './chosen-zip-handlers.ts';
import { registerFullExportPackageHandler } from './full-export/full-export-package-handler.ts';
import { deletePackageWithArtifact } from './package-lifecycle.ts';
import { listPreviewImages } from './preview-images.ts';
import { isPackageUnchanged } from './unchanged-package.ts';
import { registerExportHandlers } from './verification-handlers.ts';

export function registerPackageArea(context: IpcHandlerContext): void {
  const { attach, caseDb, exportPlanning } = context;
  registerChosenZipHandlers(context);
  registerFullExportPackageHandler(context);
  registerExportHandlers(context);
  attach(packageChannels, {
    'case:getExportPlanPreview': ({ caseId }, { request }) => {
      const bundle = caseDb.ensureDb().getCaseBundle(readId(caseId));
      if (!bundle) return { ok: false, reason: 'not_found' };
      const { case: caseMeta, evidence } = bundle;
      for (const path of listPreviewImages(context, evidence)) request.window.grantFile(path);
      return {
        ok: true,
        plan: exportPlanning.resolveExportPlan({ caseNo: caseMeta.caseNo, caseMeta, evidence }),
      };
    },

    'package:delete': async (payload, call) => {
      const [caseId, packageId] = [readId(payload.caseId), readId(payload.packageId)];
      const recorded = caseDb
        .ensureDb()
        .listPackages(caseId)
        .find(({ id }) => id === packageId);
      const isUnchanged = recorded !== undefined && (await isPackageUnchanged(recorded));
      const { actor } = call.assertCurrent();
      return deletePackageWithArtifact({
        dbInst: caseDb.ensureDb(),
        caseId,
        packageId,
        actor,
        isUnchanged,
      });
    },
  });
}
