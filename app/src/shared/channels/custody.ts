import { ofCase, ofEvidence } from './common-payloads.ts';
import { asGiven, channel } from './define.ts';

interface CustodyPreparation {
  readonly caseId: number;
  readonly evidenceId: number;
  /** The page's own id for this attempt. */
  readonly requestId: string;
  readonly facts: object;
}

interface CustodyCommit {
  readonly operationToken: string;
  readonly exceptionReason?: string;
  readonly acknowledgeException?: boolean;
}

export const custodyChannels = {
  evidenceCustodyStates: channel('evidence:custodyStates', 'viewer', ofCase),
  evidenceCustodyList: channel('evidence:custodyList', 'viewer', (evidenceId: number) => ({ evidenceId })),
  evidenceCustodyPrepare: channel('evidence:custodyPrepare', 'officer', asGiven<CustodyPreparation>),
  evidenceCustodyCommit: channel('evidence:custodyCommit', 'officer', asGiven<CustodyCommit>),
  evidenceCustodyCancel: channel(
    'evidence:custodyCancel',
    'officer',
    asGiven<Pick<CustodyCommit, 'operationToken'> | Pick<CustodyPreparation, 'requestId'>>,
  ),
  evidenceCustodyPdf: channel('evidence:custodyPdf', 'officer', ofEvidence),
} as const;
