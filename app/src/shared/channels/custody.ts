import type { CustodyEvent, CustodyFacts, CustodyStateMap } from '../custody/custody-event.ts';
import type { CustodyPdfResult } from '../custody/custody-pdf.ts';
import type {
  CustodyCancelResult,
  CustodyCommitResult,
  CustodyPrepareResult,
} from '../custody/custody-recording.ts';
import { ofCase, ofEvidence } from './common-payloads.ts';
import { answers, asGiven, channel } from './define.ts';

interface CustodyPreparation {
  readonly caseId: number;
  readonly evidenceId: number;
  /** The page's own id for this attempt. */
  readonly requestId: string;
  readonly facts: CustodyFacts;
  /** What the page had shown. Left out if it couldn't load the item's history. */
  readonly expected?: { readonly latestEventId: number | null };
}

interface CustodyCommit {
  readonly operationToken: string;
  /** Send this and the acknowledgement only when the check requires an exception: otherwise the keys are refused. */
  readonly exceptionReason?: string;
  readonly acknowledgeException?: boolean;
}

export const custodyChannels = {
  evidenceCustodyStates: channel('evidence:custodyStates', 'viewer', ofCase, answers<CustodyStateMap>()),
  evidenceCustodyList: channel(
    'evidence:custodyList',
    'viewer',
    (evidenceId: number) => ({ evidenceId }),
    answers<CustodyEvent[]>(),
  ),
  evidenceCustodyPrepare: channel(
    'evidence:custodyPrepare',
    'officer',
    asGiven<CustodyPreparation>,
    answers<CustodyPrepareResult>(),
  ),
  evidenceCustodyCommit: channel(
    'evidence:custodyCommit',
    'officer',
    asGiven<CustodyCommit>,
    answers<CustodyCommitResult>(),
  ),
  evidenceCustodyCancel: channel(
    'evidence:custodyCancel',
    'officer',
    asGiven<Pick<CustodyCommit, 'operationToken'> | Pick<CustodyPreparation, 'requestId'>>,
    answers<CustodyCancelResult>(),
  ),
  evidenceCustodyPdf: channel('evidence:custodyPdf', 'officer', ofEvidence, answers<CustodyPdfResult>()),
} as const;
