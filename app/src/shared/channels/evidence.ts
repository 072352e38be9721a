import { ofCase, ofEvidence } from './common-payloads.ts';
import { asGiven, channel, ifGiven, nothing } from './define.ts';

interface IntakeOptions {
  /** Every file becomes a custody item of its own. */
  readonly asEvidence?: boolean;
  readonly operationId?: string;
}

interface LibraryQuery {
  readonly search?: string;
  readonly caseId?: number;
  readonly itemType?: string;
  readonly fileType?: string;
  readonly flag?: string;
  readonly dateFrom?: string;
  readonly dateTo?: string;
  /** The instants at which the user's own days `dateFrom` and the one after `dateTo` begin. */
  readonly dateFromUtc?: string;
  readonly dateToUtcExclusive?: string;
  readonly sortDate?: string;
  /** Where the page before ended. */
  readonly cursor?: string;
}

interface PhysicalItem {
  readonly description: string;
  readonly category?: string;
  readonly condition?: string;
  readonly notes?: string;
}

interface ReviewCopy {
  readonly operationToken: string;
  readonly reason: string;
  readonly acknowledge: boolean;
}

const withOperation = (caseId: number, evidenceId: number, options?: { readonly operationId?: string }) => ({
  caseId,
  evidenceId,
  operationId: options?.operationId,
});

export const evidenceChannels = {
  evidenceList: channel('evidence:list', 'viewer', ofCase),
  evidenceLibrary: channel('evidence:library', 'viewer', ifGiven<LibraryQuery>),
  evidenceUsageCounts: channel('evidence:usageCounts', 'viewer', nothing),
  evidenceGetImageDataUri: channel('evidence:getImageDataUri', 'viewer', (evidenceId: number) => ({
    evidenceId,
  })),
  evidenceLogAccess: channel(
    'evidence:logAccess',
    'viewer',
    (evidenceId: number, caseId: number, actor: string | undefined, action: string) => ({
      evidenceId,
      caseId,
      actor,
      action,
    }),
  ),

  evidenceAdd: channel('evidence:add', 'officer', (caseId: number, actor?: string, opts?: IntakeOptions) => ({
    caseId,
    actor,
    ...opts,
  })),
  evidenceAddByPaths: channel(
    'evidence:addByPaths',
    'officer',
    (caseId: number, filePaths: readonly string[], actor?: string, opts?: IntakeOptions) => ({
      caseId,
      filePaths,
      actor,
      ...opts,
    }),
  ),
  evidenceAddPhysicalItem: channel(
    'evidence:addPhysicalItem',
    'officer',
    (caseId: number, payload: PhysicalItem) => ({ caseId, ...payload }),
  ),
  evidenceAttachImage: channel('evidence:attachImage', 'officer', withOperation),
  evidenceAttachFile: channel('evidence:attachFile', 'officer', withOperation),

  evidenceUpdate: channel(
    'evidence:update',
    'officer',
    (caseId: number, evidenceId: number, patch: object) => ({ caseId, evidenceId, patch }),
  ),
  evidenceRename: channel(
    'evidence:rename',
    'officer',
    (
      caseId: number,
      evidenceId: number,
      newName: string,
      actor?: string,
      options: { readonly namingLocationCode?: string } = {},
    ) => ({
      caseId,
      evidenceId,
      newName,
      actor,
      // An empty code clears the item's own, and a missing one keeps it.
      ...('namingLocationCode' in options && { namingLocationCode: options.namingLocationCode }),
    }),
  ),
  evidenceRemove: channel(
    'evidence:remove',
    'investigator',
    (caseId: number, evidenceId: number, actor?: string) => ({ caseId, evidenceId, actor }),
  ),
  evidenceNoteSet: channel(
    'evidence:noteSet',
    'officer',
    (caseId: number, evidenceId: number, note: string) => ({ caseId, evidenceId, note }),
  ),
  evidenceLock: channel('evidence:lock', 'officer', ofEvidence),
  evidenceUnlock: channel('evidence:unlock', 'officer', ofEvidence),
  evidenceSetFlags: channel(
    'evidence:setFlags',
    'investigator',
    (caseId: number, evidenceId: number, flags: readonly string[]) => ({ caseId, evidenceId, flags }),
  ),
  evidenceHash: channel('evidence:hash', 'officer', ofEvidence),

  evidencePackage: channel(
    'evidence:package',
    'investigator',
    (caseId: number | null, evidenceIds: readonly number[], name?: string, actor?: string) => ({
      caseId,
      evidenceIds,
      name,
      actor,
    }),
  ),
  evidenceSaveAs: channel(
    'evidence:saveAs',
    'investigator',
    (
      sourcePath: string,
      defaultName: string,
      opts?: { readonly evidenceId?: number; readonly caseId?: number },
    ) => ({ sourcePath, defaultName, ...opts }),
  ),
  evidenceCopyForReview: channel('evidence:copyForReview', 'investigator', asGiven<ReviewCopy>),
  evidenceCancelReviewCopy: channel(
    'evidence:cancelReviewCopy',
    'investigator',
    asGiven<Pick<ReviewCopy, 'operationToken'>>,
  ),
} as const;
