/*
 * Attaches the handlers of the packages area: three registrars add their own, and two channels are
 * answered here. The plan preview grants the requesting window the thumbnails it may load.
 * Deletion compares the recorded package with the disk first and passes the result on to
 * `deletePackageWithArtifact`.
 */
import { packageChannels } from '../../shared/channels/packages.ts';
import { readId } from '../../shared/values/read.ts';
import { checkEachInChunks } from '../../utils/bounded-work.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { registerChosenZipHandlers } from './chosen-zip-handlers.ts';
import { registerFullExportPackageHandler } from './full-export/full-export-package-handler.ts';
import { deletePackageWithArtifact } from './package-lifecycle.ts';
import { createPreviewFinder } from './preview-images.ts';
import { isPackageUnchanged } from './unchanged-package.ts';
import { registerExportHandlers } from './verification-handlers.ts';

export function registerPackageArea(context: IpcHandlerContext): void {
  const { attach, caseDb, settings } = context;
  registerChosenZipHandlers(context);
  registerFullExportPackageHandler(context);
  registerExportHandlers(context);
  attach(packageChannels, {
    'case:getExportPlanPreview': async ({ caseId }, { request }) => {
      const db = caseDb.ensureDb();
      const id = readId(caseId);
      if (!db.readCaseIdentity(id)) return { ok: false, reason: 'not_found' };
      // Created once per request and reused for each item, because the finder looks up its folders
      // when it is made.
      const findPreviewImage = createPreviewFinder(context);
      await checkEachInChunks(db.listEvidenceNames(id), (item) => {
        const image = findPreviewImage(item);
        if (image) request.window.grantFile(image);
      });
      return { ok: true, includeManifest: settings.getStorageSettingsSafe().includeManifest };
    },

    'package:delete': async (payload, call) => {
      const [caseId, packageId] = [readId(payload.caseId), readId(payload.packageId)];
      const recorded = caseDb
        .ensureDb()
        .listPackages(caseId)
        .find(({ id }) => id === packageId);
      // An unknown package counts as not unchanged. If the file can't be read, the check rejects
      // and nothing is deleted.
      const isUnchanged = recorded !== undefined && (await isPackageUnchanged(recorded));
      // Comes after the wait, since hashing a large ZIP takes long: the call must still be
      // current, and the database is fetched anew below.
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
