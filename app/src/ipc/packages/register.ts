import { packageChannels } from '../../shared/channels/packages.ts';
import { readId } from '../../shared/values/read.ts';
import type { IpcHandlerContext } from '../handler-context.ts';

export function registerPackageArea({ attach, caseDb, exportPlanning }: IpcHandlerContext): void {
  attach(packageChannels, {
    'case:getExportPlanPreview': ({ caseId }) => {
      const bundle = caseDb.ensureDb().getCaseBundle(readId(caseId));
      if (!bundle) return { ok: false, reason: 'not_found' };
      const { case: caseMeta, evidence } = bundle;
      return {
        ok: true,
        plan: exportPlanning.resolveExportPlan({ caseNo: caseMeta.caseNo, caseMeta, evidence }),
      };
    },
  });
}
