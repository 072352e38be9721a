import { evidenceChannels } from '../../shared/channels/evidence.ts';
import { readId } from '../../shared/values/read.ts';
import type { IpcHandlerContext } from '../handler-context.ts';

export function registerEvidenceHandlers({
  attach,
  caseDb,
}: Pick<IpcHandlerContext, 'attach' | 'caseDb'>): void {
  attach(evidenceChannels, {
    'evidence:list': ({ caseId }) => caseDb.ensureDb().listEvidence(readId(caseId)),
  });
}
