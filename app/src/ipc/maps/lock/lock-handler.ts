/*
 * Answers the page's request to lock or unlock an Incident Map. Unlocking is a single database
 * call, while a lock runs lockMap under guardExport, because drawing the picture takes time in
 * which the session or the case can change. Both ways end in answerMapState.
 */
import { withoutScene } from '../../../db/maps/map-state.ts';
import { mapChannels } from '../../../shared/channels/maps.ts';
import { QelError } from '../../../shared/errors.ts';
import { getLockedMapExportView } from '../../../shared/maps/locked-view.ts';
import { readId, readRecord, readText } from '../../../shared/values/read.ts';
import type { IpcHandlerContext } from '../../handler-context.ts';
import { type ExportContext, guardExport } from '../../outputs/export-guard.ts';
import { answerMapState } from '../map-state-answer.ts';
import { lockMap } from './lock-map.ts';

const workspaceChanged = () =>
  new QelError('FILE_JOB_RESOURCE_CHANGED', 'The workspace changed before the map could be published.');

export function registerIncidentMapLockHandler(
  context: ExportContext & Pick<IpcHandlerContext, 'attach' | 'maps'>,
): void {
  context.attach(mapChannels, {
    'caseMapState:set': (given, call) => {
      const caseId = readId(given.caseId);
      const payload = readRecord(given.payload);
      const { locked } = payload;
      const workspaceId = readText(payload.workspaceId);
      // Only real booleans pass: a text such as 'true' or a missing value must not be taken for
      // either wish.
      if (typeof locked !== 'boolean') {
        throw new Error('Incident Map lock operation must specify locked as true or false.');
      }
      // Unlocking needs no valid view, so it is done before the view is read.
      if (!locked) {
        const change = { workspaceId, actor: call.actor };
        return answerMapState(caseId, context.caseDb.ensureDb().unlockMapSnapshot(caseId, change));
      }
      const view = getLockedMapExportView({ ...payload, locked });
      if (!view) throw new Error('Incident Map lock requires a valid map view.');
      // The scene is taken out of the answer, since the page already has the items. The user's
      // expected state goes on unread; lockMap has it compared.
      return guardExport(
        context,
        call,
        async (guard) =>
          answerMapState(
            caseId,
            withoutScene(
              await lockMap(guard, { caseId, workspaceId, view, expected: payload.expected }, context.maps),
            ),
          ),
        workspaceChanged,
      );
    },
  });
}
