/*
 * Builds the settings resolver on the workspace's database and paths, then the planning service on
 * that resolver, then the export service on both, and calls the resulting handler once. The caller
 * gets the handler's own promise, so its refusals arrive as rejections.
 */
import { createExportPlanningService } from '../../packages/export-planning-service.ts';
import { createSettingsResolver } from '../../workspace/settings-resolver.ts';
import { addMapWorkspace, type ExportWorkspace } from '../test-export.ts';
import { createSelectedEvidenceExportService } from './selected-evidence-export.ts';

/** For tests: exports items of case 1 as the selected-files ZIP, with the workspace's real settings. */
export function exportSelectedIn(
  workspace: ExportWorkspace,
  evidenceIds: unknown[],
  useFolderStructure = true,
) {
  const { context, state, call } = workspace;
  addMapWorkspace(workspace);
  const { ensureDb } = context.caseDb;
  // The evidence root is read at the time of the call, so a change to `state.evidenceRoot` counts.
  const paths = { getDefaultEvidenceRoot: () => state.evidenceRoot, getDataDir: () => context.dataDir };
  const settings = createSettingsResolver({ ensureDb, ...paths });
  const exportPlanning = createExportPlanningService({ ensureDb, settings });
  const handler = createSelectedEvidenceExportService({ ...context, settings, exportPlanning });
  return handler({ caseId: 1, evidenceIds, useFolderStructure, operationId: 'op' }, call);
}
