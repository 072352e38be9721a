/*
 * Answers the offline map requests of a window: status, switching, loading, cancelling, resetting,
 * removing and showing notices. A changing action goes through perform, which runs the work,
 * checks the user's authority again and hands the result to audit, so the answer and the log entry
 * come from one object. Work reports in three ways: a status means something changed, null means
 * the user backed out, and an error may still carry a change made before it failed. Running loads
 * are kept per window, and importing, cancelling and signing out share that record.
 */
import {
  classifyOfflineMapError,
  type MapStage,
  offlineMapError,
  safeMapChange,
} from '../../maps/offline-map-error.ts';
import type { ChangedMapStatus } from '../../maps/offline-map-store.ts';
import { mapChannels } from '../../shared/channels/maps.ts';
import { codeOf, messageOf } from '../../shared/errors.ts';
import type { MapChange, OfflineMapActionResult } from '../../shared/maps/offline-map-results.ts';
import { readRecord } from '../../shared/values/read.ts';
import {
  canCancelFileJob,
  type FileJobAuthority,
  getFileJobAuthority,
  revalidateFileJobAuthority,
} from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { Call } from '../access/call.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { resolveDialogOwnerWindow } from '../outputs/dialog-owner.ts';

/** What the audit log says of each action: when it is done, when it stopped halfway, and when it changed nothing. */
const ACTIONS = {
  set_enabled: {
    done: 'mode changed',
    halfway: 'map state changed; completion unavailable',
    rejected: 'mode change rejected',
  },
  import: {
    done: 'map loaded',
    halfway: 'map state changed; import completion unavailable',
    rejected: 'import rejected',
  },
  reset_selection: {
    done: 'map selection reset',
    halfway: 'map state changed; completion unavailable',
    rejected: 'map selection change rejected',
  },
  remove: {
    done: 'map selection removed',
    halfway: 'map state changed; completion unavailable',
    rejected: 'map selection change rejected',
  },
} as const;

type Action = keyof typeof ACTIONS;

/** Why a package was refused, as the audit log groups it. */
const IMPORT_REASONS: Readonly<Record<string, OfflineMapActionResult['reason']>> = {
  map_publisher_signature: 'publisher_signature',
  map_signature_invalid: 'publisher_signature',
  map_content_integrity: 'content_integrity',
  map_archive_integrity: 'content_integrity',
};

/**
 * The keys of this table are the type that isConfirmed accepts, so an action without a question
 * here can't ask for confirmation. Switching and importing go ahead without one.
 */
const QUESTIONS = {
  reset_selection: {
    message: 'Reset offline map selection?',
    detail:
      'This clears the map selection and selects online maps. Map files and the accepted generation are kept. Load and verify the map package before using offline maps again.',
    button: 'Reset map selection',
  },
  remove: {
    message: 'Remove loaded offline maps?',
    detail:
      'This removes managed map packages and selects online maps. Case evidence and the accepted map generation are kept.',
    button: 'Remove map files',
  },
} as const;

/**
 * One frozen object serves all cancellations. It has no outcome or code, because perform returns
 * it before anything is classified or audited.
 */
const CANCELLED: OfflineMapActionResult = Object.freeze({ ok: false, cancelled: true });
/**
 * Bounds the recursion in describeCauses, so even an error whose cause leads back to itself ends
 * after eight entries.
 */
const MAX_CAUSES = 8;
/**
 * Applies to each message separately: a full chain of eight causes logs at most 8 × 4096 = 32768
 * characters of messages.
 */
const MAX_MESSAGE_LENGTH = 4096;

const log = logFor('ipc');

/** Loads and removes offline maps, and chooses between offline and online ones. Each change is audited. */
export function registerOfflineMapHandlers({
  attach,
  shell,
  caseDb,
  maps,
  sessionHooks,
}: Pick<IpcHandlerContext, 'attach' | 'shell' | 'caseDb' | 'maps' | 'sessionHooks'>): void {
  const { offline } = maps;
  /** The load that each window has started. */
  const loads = new Map<
    object,
    { readonly cancel: AbortController; readonly owner: FileJobAuthority | null }
  >();
  // It could not be completed any more, and would keep the next administrator waiting.
  sessionHooks.onSignedOut(() => {
    // Aborting only sends the signal. The entries stay until each load settles and removes its own
    // in loadPackage.
    for (const { cancel } of loads.values()) cancel.abort();
  });

  attach(mapChannels, {
    'maps:getStatus': () => offline.status(),

    'maps:setEnabled': ({ enabled }, call) => perform('set_enabled', call, () => offline.setEnabled(enabled)),

    'maps:import': (_payload, call) => perform('import', call, () => loadPackage(call)),

    'maps:cancelImport': (_payload, { request }) => {
      // The key is the requesting window, so a window reaches the load it started itself and no
      // other.
      const load = loads.get(request.window);
      // The authority recorded when the load began decides this. If it doesn't permit cancelling,
      // the load runs on and the window is told so.
      if (load && !canCancelFileJob(load.owner)) return { ok: false };
      // With no load running this does nothing and still answers ok, so a cancel that arrives just
      // after the end is no error. The import request gives its own answer once the load has
      // stopped.
      load?.cancel.abort();
      return { ok: true };
    },

    'maps:recover': (_payload, call) =>
      perform('reset_selection', call, async () =>
        (await isConfirmed('reset_selection', call)) ? offline.recover() : null,
      ),

    'maps:remove': (_payload, call) =>
      perform('remove', call, async () => ((await isConfirmed('remove', call)) ? offline.remove() : null)),

    'maps:viewNotices': async (_payload, { request }) => {
      // Showing notices changes nothing, so it bypasses perform: a failure is logged and answered
      // as rejected, but gets no audit entry.
      try {
        const text = `Map attribution and licenses\n\n${await offline.notices()}`;
        const owner = resolveDialogOwnerWindow(shell, request);
        await shell.dialogs.showTextBox({ title: 'Loaded map notices', text }, owner);
        return { ok: true };
      } catch (error) {
        return refuse('notices', error, { stage: 'notices' });
      }
    },
  });

  /** Returns null if the user has closed the dialog or cancelled the load. */
  async function loadPackage({ request }: Call): Promise<ChangedMapStatus | null> {
    // Tested before the dialog opens, so that nobody picks a file in vain. perform catches the
    // error and audits it as a rejected import.
    if (offline.busy) throw offlineMapError('map_busy');
    const { filePaths } = await shell.dialogs.showOpenDialog(
      {
        title: 'Load offline map',
        choose: 'file',
        filters: [{ name: 'QEL map package', extensions: ['qelmap'] }],
      },
      resolveDialogOwnerWindow(shell, request),
    );
    const [file] = filePaths;
    if (!file) return null;
    // The dialog was awaited, so another request of this window may have started a load meanwhile.
    // Nothing is awaited between this test and the entry below, so two loads can't both pass and
    // overwrite each other's controller.
    if (loads.has(request.window)) throw offlineMapError('map_busy');
    const cancel = new AbortController();
    loads.set(request.window, { cancel, owner: getFileJobAuthority() });
    try {
      // The await matters: without it, finally would remove the entry while the import still runs,
      // and neither cancelling nor signing out would reach it.
      return await offline.importFile(file, { signal: cancel.signal });
    } catch (error) {
      // After a cancel, an error without a change counts as the user backing out. One that carries
      // a change is thrown on, so that the half-finished import is still audited.
      if (cancel.signal.aborted && !changeOf(error)) return null;
      throw error;
    } finally {
      loads.delete(request.window);
    }
  }

  async function isConfirmed(action: keyof typeof QUESTIONS, { request }: Call): Promise<boolean> {
    const { message, detail, button } = QUESTIONS[action];
    const answer = await shell.dialogs.showMessageBox(
      {
        type: 'warning',
        title: 'Offline maps',
        message,
        detail,
        buttons: ['Cancel', button],
        defaultId: 0,
        cancelId: 0,
      },
      resolveDialogOwnerWindow(shell, request),
    );
    // Answers are positions in the list of buttons: 0 is Cancel, 1 the action. Closing the dialog
    // gives cancelId, 0, and so counts as no.
    return answer === 1;
  }

  // The order is fixed: work, authority, audit. The work may wait long for a dialog or an import,
  // so the authority is checked after it, just before an entry is written in the user's name.
  async function perform(
    action: Action,
    call: Call,
    work: () => Promise<ChangedMapStatus | null>,
  ): Promise<OfflineMapActionResult> {
    let status: ChangedMapStatus | null = null;
    let failure: unknown;
    try {
      caseDb.ensureDb(); // Binds the request to the workspace whose audit log will hold the change.
      status = await work();
      // Leaves before the authority check and the audit: a cancelled action has changed nothing
      // that needs recording.
      if (!status) return CANCELLED;
    } catch (error) {
      failure = error;
    }
    // A finished action reports its change in the status, a failed one on its error. If neither
    // has one, the action counts as rejected.
    const change = status?.change ?? changeOf(failure);
    try {
      await revalidateFileJobAuthority();
    } catch (refusal) {
      // Whoever has lost the right to this change still learns what it did, but nothing is recorded in their name.
      if (!change) throw refusal;
      return refuse(action, refusal, { change });
    }
    return audit(action, call, status ? complete(action, status) : refuse(action, failure, { change }));
  }

  function complete(action: Action, status: ChangedMapStatus): OfflineMapActionResult {
    // An import is done only when the loaded maps are also ready. With ok true and ready false, an
    // import ends as changed_unavailable, while set_enabled ends as changed.
    const isDone = status.ok && (action !== 'import' || status.ready);
    // The order of the spreads counts: the status may replace the code and stage above it, but not
    // the outcome or configuration below it.
    return {
      code: 'ok',
      stage: 'complete',
      ...status,
      outcome: isDone ? 'changed' : 'changed_unavailable',
      ...(!status.ok && { partial: true }),
      configuration: maps.configuration(),
    };
  }

  function refuse(
    action: Action | 'notices',
    error: unknown,
    { stage, change }: { readonly stage?: MapStage; readonly change?: MapChange | undefined },
  ): OfflineMapActionResult {
    const found = classifyOfflineMapError(error, { stage });
    // A failure after a change is never called rejected, since the user must learn that the local
    // state is no longer what it was.
    const outcome = change ? 'changed_unavailable' : 'rejected';
    log.error('Offline map action could not be completed.', {
      operation: action,
      stage: found.stage,
      code: found.code,
      outcome,
      detail: describeCauses(error),
    });
    // The change block comes last so that its longer error text replaces the one from the
    // classification. For an import, a code missing from IMPORT_REASONS gives import_rejected;
    // map_archive_integrity, for example, gives content_integrity.
    return {
      ok: false,
      ...found,
      outcome,
      ...(action === 'import' && { reason: IMPORT_REASONS[found.code] ?? 'import_rejected' }),
      ...(change && {
        change,
        partial: true,
        error: `The map operation changed local state, but could not finish. ${found.error}`,
        configuration: maps.configuration(),
      }),
    };
  }

  function audit(action: Action, { actor }: Call, result: OfflineMapActionResult): OfflineMapActionResult {
    const { change, stage, code, outcome, cleanupWarning, reason, packageIdentity, error } = result;
    try {
      // The change is spread first in meta, so the named fields win over any of the same name in
      // it.
      caseDb.ensureDb().addLog({
        level: 'Audit',
        category: 'Settings',
        actor,
        message: `Offline maps: ${labelOf(action, result)}`,
        meta: {
          ...change,
          operation: action,
          stage,
          code,
          outcome,
          ...(cleanupWarning && { cleanupPending: true }),
          ...(reason && { reason }),
          ...(packageIdentity && { packageIdentity }),
        },
      });
      return result;
    } catch (cause) {
      // A failed audit doesn't undo the change. The outcome therefore still tells whether there
      // was one.
      const failure = {
        code: 'map_audit_failed',
        stage: 'audit',
        outcome: change ? 'changed_audit_failed' : 'rejected_audit_failed',
      } as const;
      log.error('Offline map action could not be completed.', {
        operation: action,
        ...failure,
        detail: describeCauses(cause),
      });
      // An earlier error keeps its text and the audit failure is added to it. A change that had
      // succeeded reads: The map setting changed. QEL could not record the audit entry.
      const first = error ?? (change && 'The map setting changed.');
      return {
        ...result,
        ...failure,
        ok: false,
        ...(change && { partial: true }),
        reason: 'completion_audit_failed',
        error: [first, 'QEL could not record the audit entry.'].filter(Boolean).join(' '),
      };
    }
  }
}

const changeOf = (error: unknown): MapChange | undefined => safeMapChange(readRecord(error).change);

/**
 * Tests run from worst to best. An import with ok true but ready false is logged as changed with
 * verification unavailable; a mode change with the same values is logged as done. Without a ready
 * value the action stopped halfway.
 */
function labelOf(action: Action, { ok, outcome, ready }: OfflineMapActionResult): string {
  const { done, halfway, rejected } = ACTIONS[action];
  if (outcome === 'rejected') return rejected;
  if (ready === undefined) return halfway;
  return action === 'import' && !(ok && ready) ? 'map selection changed; verification unavailable' : done;
}

/** The error and its causes, for the log. */
const describeCauses = (error: unknown, left = MAX_CAUSES): readonly object[] =>
  error === undefined || !left
    ? []
    : [
        { code: codeOf(error), message: messageOf(error).slice(0, MAX_MESSAGE_LENGTH) },
        ...describeCauses(readRecord(error).cause, left - 1),
      ];
