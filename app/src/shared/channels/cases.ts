/*
 * Declares the requests the page can make about cases: their records, notes, tags, people, photos,
 * archiving and purging. Each entry ties a channel name and the access it needs to a function that
 * packs the caller's arguments into one payload object, and mostly to the type of the answer. The
 * bridge turns each entry into a member of the same name, runs the arguments through that function
 * and adds the session token before the payload goes to the host. The payload functions written
 * out here copy values without checking them, so the parameter types bind callers only at compile
 * time.
 */
import type { CaseBundle, ChangesWanted, OthersChanges } from '../cases/case-bundle.ts';
import type {
  AddedRecord,
  AlarmDetails,
  AssetDetails,
  CasePatch,
  CreatedCase,
  NewCase,
  PartyPatch,
  PersonDetails,
  PlaceDetails,
  PurgedCase,
  UpdatedCase,
  UpdatedRecord,
} from '../cases/case-changes.ts';
import type { CaseSummary } from '../cases/case-summary.ts';
import type { PhotoChange, PhotoChangeResult, PhotoReference } from '../cases/entity-photo.ts';
import type { ListChange } from '../cases/list-change.ts';
import type { MergeOutcome } from '../cases/note-merge.ts';
import type { CaseAlarm, CaseAsset, CasePerson, CasePlace } from '../cases/parties.ts';
import type { MutationResult } from '../mutation-result.ts';
import type { CaseNumberingSettings } from '../settings/case-numbering.ts';
import { ofCase } from './common-payloads.ts';
import { answers, asGiven, channel, ifGiven, nothing } from './define.ts';

/**
 * A tag as `caseTagsSet` takes it. The list may mix these with bare strings, and a `ListChange`
 * may stand in place of the whole list. The answer returns tags as plain strings, so a colour
 * can't be read back from it.
 */
export interface TagInput {
  readonly name: string;
  readonly color?: string;
}

/** `expected` holds the texts that the new ones replace, so that no other user's are lost. */
type NotesPatch = Partial<CaseBundle['notes']> & { readonly expected?: Partial<CaseBundle['notes']> };
/** `merged` holds the notes that are stored with another user's changes in them. */
type UpdatedNotes = MutationResult & MergeOutcome & { readonly merged: Partial<CaseBundle['notes']> };

/**
 * Archive and restore send this as it is, and purge spreads it before adding its own key. An actor
 * that is left out stays in the object as undefined: `byActor(7)` gives `{ caseId: 7, actor:
 * undefined }`. `casePurge(7, 'Ann', { operationId: 'x' })` thus sends `{ caseId: 7, actor: 'Ann',
 * operationId: 'x' }`.
 */
const byActor = (caseId: number, actor?: string) => ({ caseId, actor });
/**
 * Shared by the entries that answer with a bare `MutationResult`: annotation, the four removals,
 * archive, restore and retention hold. An entry that needs more in its answer must get a type of
 * its own, as widening this one would change them all.
 */
const answersChange = answers<MutationResult>();
/**
 * For adding an asset, person, place or alarm. Creating a case answers with `CreatedCase` instead.
 */
const answersAdded = answers<AddedRecord>();
/**
 * For updating an asset, person, place or alarm. Notes have their own answer type, because their
 * texts may come back merged.
 */
const answersUpdated = answers<UpdatedRecord>();

/**
 * A key here is the member name that the page calls, so renaming one breaks its callers. A payload
 * must be a plain object: the bridge passes arrays and primitives on without a token, and a
 * payload key named `token` would displace the session's. Ids are all plain numbers, so swapped
 * ones still compile: `caseAssetUpdate(3, 8, patch)` means case 3, asset 8. Record details stay
 * nested under `payload` or `patch`, where they can't overwrite `caseId`; `caseGetOthersChanges`
 * spreads `wanted` beside it instead. Changing an access also means changing the rights table in
 * the test.
 */
export const caseChannels = {
  casesList: channel(
    'cases:list',
    'viewer',
    ifGiven<{ readonly includeArchived?: boolean }>,
    answers<readonly CaseSummary[]>(),
  ),
  caseCreate: channel('case:create', 'officer', asGiven<NewCase>, answers<CreatedCase>()),
  caseSetActive: channel(
    'case:setActive',
    'viewer',
    (caseId: number | null) => ({ caseId }),
    /** The change stamps before and after this change. */
    answers<MutationResult & { readonly changeStamps: readonly [before: string, after: string] }>(),
  ),
  /** Answers the same text for as long as nothing in the database has changed. */
  caseGetChangeStamp: channel('case:getChangeStamp', 'viewer', nothing, answers<string>()),
  caseGetNewestLogId: channel('case:getNewestLogId', 'viewer', ofCase, answers<number>()),
  caseGetOthersChanges: channel(
    'case:getOthersChanges',
    'viewer',
    (caseId: number, wanted: ChangesWanted) => ({ caseId, ...wanted }),
    answers<OthersChanges>(),
  ),
  caseGetBundle: channel(
    'case:getBundle',
    'viewer',
    (caseId: number, mapWorkspaceId: string | null = null) => ({ caseId, mapWorkspaceId }),
    answers<CaseBundle | null>(),
  ),
  caseUpdate: channel(
    'case:update',
    'investigator',
    (caseId: number, patch: CasePatch) => ({ caseId, patch }),
    answers<UpdatedCase>(),
  ),
  caseTagsSet: channel(
    'caseTags:set',
    'investigator',
    (caseId: number, tags: readonly (string | TagInput)[] | ListChange, actor?: string) => ({
      caseId,
      tags,
      actor,
    }),
    answers<MutationResult & { readonly tags: readonly string[] }>(),
  ),
  caseAddAnnotation: channel(
    'case:addAnnotation',
    'officer',
    (caseId: number, message: string, actor?: string) => ({ caseId, message, actor }),
    answersChange,
  ),
  caseGenerateNumber: channel(
    'case:generateNumber',
    'officer',
    /** What the scheme leaves out is as stored. */
    (prefix?: string, scheme?: Partial<CaseNumberingSettings>) => ({ prefix, scheme }),
    answers<{ readonly caseNo: string; readonly sequence: number }>(),
  ),
  notesUpdate: channel(
    'notes:update',
    'officer',
    (caseId: number, patch: NotesPatch) => ({ caseId, patch }),
    answers<UpdatedNotes>(),
  ),

  caseAssetsList: channel('caseAssets:list', 'viewer', ofCase, answers<readonly CaseAsset[]>()),
  caseAssetAdd: channel(
    'caseAssets:add',
    'investigator',
    (caseId: number, payload: AssetDetails) => ({ caseId, payload }),
    answersAdded,
  ),
  caseAssetUpdate: channel(
    'caseAssets:update',
    'investigator',
    (caseId: number, assetId: number, patch: PartyPatch<AssetDetails>) => ({ caseId, assetId, patch }),
    answersUpdated,
  ),
  caseAssetRemove: channel(
    'caseAssets:remove',
    'investigator',
    (caseId: number, assetId: number, expected?: object) => ({ caseId, assetId, expected }),
    answersChange,
  ),
  casePeopleList: channel('casePeople:list', 'viewer', ofCase, answers<readonly CasePerson[]>()),
  casePersonAdd: channel(
    'casePeople:add',
    'investigator',
    (caseId: number, payload: PersonDetails) => ({ caseId, payload }),
    answersAdded,
  ),
  casePersonUpdate: channel(
    'casePeople:update',
    'investigator',
    (caseId: number, personId: number, patch: PartyPatch<PersonDetails>) => ({ caseId, personId, patch }),
    answersUpdated,
  ),
  casePersonRemove: channel(
    'casePeople:remove',
    'investigator',
    (caseId: number, personId: number, expected?: object) => ({ caseId, personId, expected }),
    answersChange,
  ),
  casePlacesList: channel('casePlaces:list', 'viewer', ofCase, answers<readonly CasePlace[]>()),
  casePlaceAdd: channel(
    'casePlaces:add',
    'investigator',
    (caseId: number, payload: PlaceDetails) => ({ caseId, payload }),
    answersAdded,
  ),
  casePlaceUpdate: channel(
    'casePlaces:update',
    'investigator',
    (caseId: number, placeId: number, patch: PartyPatch<PlaceDetails>) => ({ caseId, placeId, patch }),
    answersUpdated,
  ),
  casePlaceRemove: channel(
    'casePlaces:remove',
    'investigator',
    (caseId: number, placeId: number, expected?: object) => ({ caseId, placeId, expected }),
    answersChange,
  ),
  caseAlarmsList: channel('caseAlarms:list', 'viewer', ofCase, answers<readonly CaseAlarm[]>()),
  caseAlarmAdd: channel(
    'caseAlarms:add',
    'investigator',
    (caseId: number, payload: AlarmDetails) => ({ caseId, payload }),
    answersAdded,
  ),
  caseAlarmUpdate: channel(
    'caseAlarms:update',
    'investigator',
    (caseId: number, alarmId: number, patch: PartyPatch<AlarmDetails>) => ({ caseId, alarmId, patch }),
    answersUpdated,
  ),
  caseAlarmRemove: channel(
    'caseAlarms:remove',
    'investigator',
    (caseId: number, alarmId: number, expected?: object) => ({ caseId, alarmId, expected }),
    answersChange,
  ),
  caseEntityPhotoSet: channel(
    'caseEntityPhoto:set',
    'investigator',
    asGiven<PhotoChange>,
    answers<PhotoChangeResult>(),
  ),
  caseEntityPhotoGet: channel(
    'caseEntityPhoto:get',
    'viewer',
    asGiven<PhotoReference>,
    answers<{ readonly dataUri: string }>(),
  ),

  caseArchive: channel('case:archive', 'investigator', byActor, answersChange),
  caseRestore: channel('case:restore', 'investigator', byActor, answersChange),
  casePurge: channel(
    'case:purge',
    'admin',
    (caseId: number, actor?: string, options?: { readonly operationId?: string }) => ({
      ...byActor(caseId, actor),
      operationId: options?.operationId,
    }),
    answers<PurgedCase>(),
  ),
  caseSetRetentionHold: channel(
    'case:setRetentionHold',
    'admin',
    (caseId: number, hold: boolean, reason?: string, actor?: string) => ({ caseId, hold, reason, actor }),
    answersChange,
  ),
  retentionSweep: channel('retention:sweep', 'admin', nothing),
  retentionCasesToPurge: channel(
    'retention:casesToPurge',
    'admin',
    (days: number) => ({ days }),
    answers<readonly string[]>(),
  ),
  caseCountArchived: channel('case:countArchived', 'viewer', nothing, answers<number>()),
} as const;
