/*
 * Wires the custody channels to the case database and to one prepare, commit and cancel protocol.
 * The two reads query the database directly, with their ids passed through `readId`, while the
 * three event steps work on a single operation registry that the session and quit hooks also hold.
 */
import { custodyChannels } from '../../shared/channels/custody.ts';
import type { CustodyCommitResult } from '../../shared/custody/custody-recording.ts';
import { readId } from '../../shared/values/read.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { verifyCustodyMedia } from './custody-media-verifier.ts';
import { createCustodyOperationRegistry } from './custody-operation-registry.ts';
import { createCustodyProtocol, type PreparedCustodyEvent } from './custody-protocol.ts';
import { listEventsWithNewerOriginals } from './list-events.ts';

/** Reading the chain of custody, and recording its events. */
export function registerCustodyProtocolHandlers(
  context: Pick<
    IpcHandlerContext,
    'attach' | 'caseDb' | 'dataDir' | 'settings' | 'sessionHooks' | 'beforeQuit'
  >,
): void {
  const { attach, caseDb, sessionHooks, beforeQuit } = context;
  const registry = createCustodyOperationRegistry<PreparedCustodyEvent, CustodyCommitResult>();
  sessionHooks.addPendingChecks(registry);
  // Cleanup that disposal could not finish is logged as a warning and not thrown, so it doesn't
  // make this callback fail.
  beforeQuit(async () => {
    const { cleanupIncomplete } = await registry.dispose();
    if (cleanupIncomplete)
      logFor('custody').warn('Custody verification shutdown retained incomplete cleanup.');
  });

  // This must be the registry given to the hooks above: they could not see or dispose of
  // operations kept in another one.
  const protocol = createCustodyProtocol({ ...context, registry, verifyCustodyMedia });
  attach(custodyChannels, {
    'evidence:custodyStates': ({ caseId }) => caseDb.ensureDb().listCustodyStates(readId(caseId)),
    'evidence:custodyList': ({ evidenceId }) =>
      listEventsWithNewerOriginals(caseDb.ensureDb(), readId(evidenceId)),
    'evidence:custodyPrepare': protocol.prepare,
    'evidence:custodyCommit': protocol.commit,
    'evidence:custodyCancel': protocol.cancel,
  });
}
