/*
 * Declares the requests the page can make about evidence: listing, intake, attaching media,
 * editing, locking, hashing, packaging and copying out. As with cases, each entry holds a channel
 * name, an access, a payload function and an answer type, and the bridge makes a callable member
 * of it. Most payload functions turn positional arguments into named keys, and several spread an
 * options object among them, which makes the order of keys matter. Several changes can carry what
 * the user last saw, under `expected` or `expectedName`, next to the new value.
 */
import type { EvidenceItem } from '../cases/evidence-item.ts';
import type { ListChange } from '../cases/list-change.ts';
import type { MergeOutcome } from '../cases/note-merge.ts';
import type {
  AddedPhysicalItem,
  AttachedFile,
  AttachedPhoto,
  CustodyMediaAttachResult,
  StoredPhotoPreview,
} from '../custody/custody-media.ts';
import type {
  EvidenceHashResult,
  EvidenceRemovalResult,
  EvidenceRenameResult,
} from '../evidence/evidence-results.ts';
import type { EvidenceImportResult } from '../evidence/import-result.ts';
import type {
  EvidenceLibraryPage,
  EvidenceLibraryQuery,
  EvidenceUsageCounts,
  LocatedLibraryItem,
} from '../evidence/library.ts';
import type {
  CanceledReviewCopy,
  EvidenceSaveAsResult,
  SavedCopy,
  UnsavedCopy,
} from '../evidence/save-as-result.ts';
import type { MutationResult } from '../mutation-result.ts';
import type { CancelledExport, CompressedFiles } from '../outputs/zip-exports.ts';
import { ofCase, ofEvidence } from './common-payloads.ts';
import { answers, asGiven, channel, ifGiven, nothing } from './define.ts';

/**
 * Used by both ways of adding files. The options are spread last, so a key in them replaces an
 * argument of the same name: with actor 'Ann' and an `actor: 'Bob'` among the options, 'Bob' is
 * sent. Options that are left out add no keys, since spreading undefined yields nothing.
 */
interface IntakeOptions {
  /** Every file becomes a custody item of its own. */
  readonly asEvidence?: boolean;
  readonly operationId?: string;
}

/**
 * Picked from `EvidenceItem`, so renaming either field there fails to compile here.
 * `evidenceRemove` nests it under `expected`, which keeps `note` from looking like a new value for
 * the item.
 */
type ShownEvidence = Pick<EvidenceItem, 'updatedAt' | 'note'>;

/**
 * Spread beside `caseId`, not nested as the details of people or places are, so its keys must not
 * clash with that one. `evidenceAddPhysicalItem(4, { description: 'knife' })` sends `{ caseId: 4,
 * description: 'knife' }`; optional fields left out don't appear at all.
 */
interface PhysicalItem {
  readonly description: string;
  readonly category?: string;
  readonly condition?: string;
  readonly notes?: string;
}

/**
 * The cancelling channel takes only the `operationToken` of this. Its answer may be a `SavedCopy`,
 * so whoever cancels must also handle a copy that exists after all.
 */
interface ReviewCopy {
  readonly operationToken: string;
  readonly reason: string;
  readonly acknowledge: boolean;
}

/**
 * An empty `expected` and a missing one differ: '' is sent and says that nothing was shown, while
 * a missing one leaves the key out of the payload.
 */
interface AttachOptions {
  readonly operationId?: string;
  /** The path of the photo, or the hash of the file, that the page showed; empty for none. */
  readonly expected?: string;
}

/**
 * Serves photos and files alike, which is why the meaning of `expected` depends on the channel.
 * `ofMedium(1, 2)` gives just `{ caseId: 1, evidenceId: 2 }`.
 */
const ofMedium = (caseId: number, evidenceId: number, options: AttachOptions = {}) => ({
  caseId,
  evidenceId,
  ...options,
});

/**
 * Mind the order of arguments: `evidenceLogAccess` takes the evidence id before the case id,
 * unlike its neighbours, and swapped numbers still compile. `evidenceRename` tests for the
 * presence of an option, not its value, so an explicit undefined is sent as a key, and '' survives
 * where a truth test would drop it. `evidencePackage` copies only `operationId` out of its
 * options, so a new option there must be added by hand, whereas `evidenceSaveAs` spreads whatever
 * it gets.
 */
export const evidenceChannels = {
  evidenceList: channel('evidence:list', 'viewer', ofCase, answers<EvidenceItem[]>()),
  evidenceLibrary: channel(
    'evidence:library',
    'viewer',
    ifGiven<EvidenceLibraryQuery>,
    answers<EvidenceLibraryPage<LocatedLibraryItem>>(),
  ),
  evidenceUsageCounts: channel('evidence:usageCounts', 'viewer', nothing, answers<EvidenceUsageCounts>()),
  evidenceGetImageDataUri: channel(
    'evidence:getImageDataUri',
    'viewer',
    (evidenceId: number) => ({ evidenceId }),
    answers<StoredPhotoPreview>(),
  ),
  evidenceLogAccess: channel(
    'evidence:logAccess',
    'viewer',
    (evidenceId: number, caseId: number, actor: string | undefined, action: string) => ({
      evidenceId,
      caseId,
      actor,
      action,
    }),
    answers<{ readonly ok: true; readonly caseId: number }>(),
  ),

  evidenceAdd: channel(
    'evidence:add',
    'officer',
    (caseId: number, actor?: string, opts?: IntakeOptions) => ({
      caseId,
      actor,
      ...opts,
    }),
    answers<EvidenceImportResult>(),
  ),
  evidenceAddByPaths: channel(
    'evidence:addByPaths',
    'officer',
    (caseId: number, filePaths: readonly string[], actor?: string, opts?: IntakeOptions) => ({
      caseId,
      filePaths,
      actor,
      ...opts,
    }),
    answers<EvidenceImportResult>(),
  ),
  evidenceAddPhysicalItem: channel(
    'evidence:addPhysicalItem',
    'officer',
    (caseId: number, payload: PhysicalItem) => ({ caseId, ...payload }),
    answers<AddedPhysicalItem>(),
  ),
  evidenceAttachImage: channel(
    'evidence:attachImage',
    'officer',
    ofMedium,
    answers<CustodyMediaAttachResult<AttachedPhoto>>(),
  ),
  evidenceAttachFile: channel(
    'evidence:attachFile',
    'officer',
    ofMedium,
    answers<CustodyMediaAttachResult<AttachedFile>>(),
  ),

  evidenceUpdate: channel(
    'evidence:update',
    'officer',
    // A list of ids stops at its first failure. The answer names the items before it; without any, it is thrown.
    (caseId: number, evidenceId: number | readonly number[], patch: object) => ({
      caseId,
      evidenceId,
      patch,
    }),
    answers<MutationResult>(),
  ),
  evidenceRename: channel(
    'evidence:rename',
    'officer',
    (
      caseId: number,
      evidenceId: number,
      newName: string,
      actor?: string,
      options: { readonly namingLocationCode?: string; readonly expectedName?: string } = {},
    ) => ({
      caseId,
      evidenceId,
      newName,
      actor,
      // An empty code clears the item's own, and a missing one keeps it.
      ...('namingLocationCode' in options && { namingLocationCode: options.namingLocationCode }),
      ...('expectedName' in options && { expectedName: options.expectedName }),
    }),
    answers<EvidenceRenameResult>(),
  ),
  evidenceRemove: channel(
    'evidence:remove',
    'investigator',
    // `expected` is the item as the user saw it when they agreed to its removal.
    (caseId: number, evidenceId: number, actor?: string, expected?: ShownEvidence) => ({
      caseId,
      evidenceId,
      actor,
      expected,
    }),
    answers<EvidenceRemovalResult>(),
  ),
  evidenceNoteSet: channel(
    'evidence:noteSet',
    'officer',
    // `expected` is the text that the note replaces, so that no other user's is lost.
    (caseId: number, evidenceId: number, note: string, expected?: string) => ({
      caseId,
      evidenceId,
      note,
      expected,
    }),
    answers<MutationResult & MergeOutcome & { readonly note: string }>(),
  ),
  evidenceLock: channel('evidence:lock', 'officer', ofEvidence, answers<MutationResult>()),
  evidenceUnlock: channel('evidence:unlock', 'officer', ofEvidence, answers<MutationResult>()),
  evidenceSetFlags: channel(
    'evidence:setFlags',
    'investigator',
    (caseId: number, evidenceId: number, flags: readonly string[] | ListChange) => ({
      caseId,
      evidenceId,
      flags,
    }),
    answers<MutationResult & { readonly flags: readonly string[] }>(),
  ),
  evidenceHash: channel('evidence:hash', 'officer', ofEvidence, answers<EvidenceHashResult>()),

  evidencePackage: channel(
    'evidence:package',
    'investigator',
    (
      caseId: number | null,
      evidenceIds: readonly number[],
      name?: string,
      actor?: string,
      options?: { readonly operationId?: string },
    ) => ({ caseId, evidenceIds, name, actor, operationId: options?.operationId }),
    answers<CompressedFiles | CancelledExport>(),
  ),
  evidenceSaveAs: channel(
    'evidence:saveAs',
    'investigator',
    (
      sourcePath: string,
      defaultName: string,
      opts?: { readonly evidenceId?: number; readonly caseId?: number },
    ) => ({ sourcePath, defaultName, ...opts }),
    answers<EvidenceSaveAsResult>(),
  ),
  evidenceCopyForReview: channel(
    'evidence:copyForReview',
    'investigator',
    asGiven<ReviewCopy>,
    answers<SavedCopy | UnsavedCopy>(),
  ),
  evidenceCancelReviewCopy: channel(
    'evidence:cancelReviewCopy',
    'investigator',
    asGiven<Pick<ReviewCopy, 'operationToken'>>,
    answers<CanceledReviewCopy | SavedCopy>(),
  ),
} as const;
