/*
 * Describes the calls that work on a case's recon sessions: their sources, events, clips and map
 * clips, besides mapping templates, diagnostics and a PDF. Ids lead from one call to the next: a
 * case's id lists its sessions, a session's id lists what belongs to it, and an id from those
 * lists addresses one record. Listing asks for `viewer`, while adding, updating and removing ask
 * for `investigator`. `reconChannels` is spread into the page's bridge; `closedReconChannels`
 * joins it only in the host's access map and in the type of channel names.
 */
import type { MergeOutcome } from '../cases/note-merge.ts';
import type { GeneratedExport } from '../outputs/saved-output.ts';
import type { PackedReconEvents, ReconEventQuery } from '../recon/event-columns.ts';
import type {
  ReconCanceled,
  ReconCandidateMapping,
  ReconClipAddResult,
  ReconClipPatch,
  ReconClipPlaybackUrl,
  ReconClipProbeResult,
  ReconCreated,
  ReconDiagnostics,
  ReconDone,
  ReconEventPatch,
  ReconMapArtifactCandidate,
  ReconMapClipAdded,
  ReconMapClipPatch,
  ReconMapClipScene,
  ReconParseResult,
  ReconPlaybackProxyStatus,
  ReconPreparedPlayback,
  ReconPurgeResult,
  ReconRefusal,
  ReconRemoved,
  ReconSessionContent,
  ReconSessionPatch,
  ReconSessionUpdated,
  ReconSourceImportResult,
  ReconSourcePatch,
  ReconSourcePreview,
} from '../recon/recon-answers.ts';
import type {
  DateOrder,
  MappedHeaders,
  ReconClip,
  ReconEvent,
  ReconMapClip,
  ReconMappingTemplate,
  ReconSession,
  ReconSource,
} from '../recon/recon-records.ts';
import { ofCase } from './common-payloads.ts';
import { answers, channel, nothing } from './define.ts';

/**
 * The payload carries no case id, so the host has to find the case from the session when it needs
 * one.
 */
const ofSession = (sessionId: number) => ({ sessionId });
/**
 * Enough for a removal only; the preview, the update and the parsing carry more and build their
 * own payloads.
 */
const ofSource = (sourceId: number) => ({ sourceId });
/**
 * Shared by the removal, the probe and the playback lookups. `reconPreparePlayback` builds its own
 * payload, since it also sends `isRefused`.
 */
const ofClip = (clipId: number) => ({ clipId });
/**
 * Kept apart from `ofClip` by the member's name. Both ids are plain numbers, so the compiler can't
 * notice a clip's id passed where a map clip's is needed.
 */
const ofMapClip = (mapClipId: number) => ({ mapClipId });
/**
 * For changes to map clips and templates. A source's update may also be refused, so it states a
 * wider answer of its own.
 */
const done = answers<ReconDone>();
/**
 * For patches to events and clips. The intersection means that one answer carries the members of
 * both types, so the merge's outcome arrives along with the confirmation and needs no second call.
 */
const doneMerging = answers<ReconDone & MergeOutcome>();
/**
 * For sessions, sources and clips. Removing a map clip answers with `done` instead, so code shared
 * between the removals can't count on the members of `ReconRemoved`.
 */
const removed = answers<ReconRemoved>();

/**
 * Optional arguments travel in two ways. A missing `candidateMapping` leaves no key at all:
 * `reconSourceGetPreview(4)` builds `{ sourceId: 4 }`. A missing `expected`, `shownFrom` or
 * `actor` stays as a key that holds undefined. `reconEventList` spreads `wanted` beside the
 * session's id, where undefined adds nothing; as it comes last, a member of the same name would
 * win over the earlier ones. Its answer is either a plain list of events or the packed form, so a
 * caller must tell them apart before reading.
 */
export const reconChannels = {
  reconSessionList: channel('recon:sessionList', 'viewer', ofCase, answers<readonly ReconSession[]>()),
  reconSessionCreate: channel(
    'recon:sessionCreate',
    'investigator',
    (caseId: number, payload: Omit<ReconSessionPatch, 'viewStateJson'>) => ({ caseId, payload }),
    answers<ReconCreated>(),
  ),
  reconSessionGet: channel('recon:sessionGet', 'viewer', ofSession, answers<ReconSession | null>()),
  reconSessionUpdate: channel(
    'recon:sessionUpdate',
    'investigator',
    (sessionId: number, patch: ReconSessionPatch) => ({ sessionId, patch }),
    answers<ReconSessionUpdated>(),
  ),
  reconSessionDelete: channel(
    'recon:sessionDelete',
    'investigator',
    (sessionId: number, expected?: ReconSessionContent) => ({ sessionId, expected }),
    removed,
  ),

  reconSourceList: channel('recon:sourceList', 'viewer', ofSession, answers<readonly ReconSource[]>()),
  reconSourceAdd: channel(
    'recon:sourceAdd',
    'investigator',
    (sessionId: number, category: string) => ({ sessionId, category }),
    answers<ReconSourceImportResult | ReconCanceled | ReconRefusal>(),
  ),
  reconSourceGetPreview: channel(
    'recon:sourceGetPreview',
    'viewer',
    (sourceId: number, candidateMapping?: ReconCandidateMapping) => ({
      sourceId,
      ...(candidateMapping && { candidateMapping }),
    }),
    answers<ReconSourcePreview | ReconRefusal>(),
  ),
  reconSourceUpdate: channel(
    'recon:sourceUpdate',
    'investigator',
    (sourceId: number, patch: ReconSourcePatch) => ({ sourceId, patch }),
    answers<ReconDone | ReconRefusal>(),
  ),
  reconSourceRemove: channel('recon:sourceRemove', 'investigator', ofSource, removed),
  reconParseSource: channel(
    'recon:parseSource',
    'investigator',
    (sessionId: number, sourceId: number, candidateMapping?: ReconCandidateMapping) => ({
      sessionId,
      sourceId,
      ...(candidateMapping && { candidateMapping }),
    }),
    answers<ReconParseResult | ReconRefusal>(),
  ),

  reconEventList: channel(
    'recon:eventList',
    'viewer',
    (sessionId: number, includeExcluded?: boolean, wanted?: ReconEventQuery) => ({
      sessionId,
      includeExcluded,
      ...wanted,
    }),
    answers<readonly ReconEvent[] | PackedReconEvents>(),
  ),
  reconEventUpdate: channel(
    'recon:eventUpdate',
    'investigator',
    (eventId: number, patch: ReconEventPatch, actor?: string) => ({ eventId, patch, actor }),
    doneMerging,
  ),

  reconClipList: channel('recon:clipList', 'viewer', ofSession, answers<readonly ReconClip[]>()),
  reconClipAdd: channel(
    'recon:clipAdd',
    'investigator',
    /** The timeline shows the new clips from `shownFrom` on, in milliseconds, until somebody gives their times. */
    (sessionId: number, shownFrom?: number) => ({ sessionId, shownFrom }),
    answers<ReconClipAddResult | ReconCanceled>(),
  ),
  reconClipUpdate: channel(
    'recon:clipUpdate',
    'investigator',
    (clipId: number, patch: ReconClipPatch) => ({ clipId, patch }),
    doneMerging,
  ),
  reconClipRemove: channel('recon:clipRemove', 'investigator', ofClip, removed),
  reconClipProbe: channel('recon:clipProbe', 'viewer', ofClip, answers<ReconClipProbeResult>()),
  reconClipPlaybackUrl: channel('recon:clipPlaybackUrl', 'viewer', ofClip, answers<ReconClipPlaybackUrl>()),
  reconResolvePlaybackProxy: channel(
    'recon:resolvePlaybackProxy',
    'viewer',
    ofClip,
    answers<ReconPlaybackProxyStatus>(),
  ),
  reconPreparePlayback: channel(
    'recon:preparePlayback',
    'viewer',
    /** `isRefused`: the window can't play the file, or the copy that it was given. */
    (clipId: number, isRefused = false) => ({ clipId, isRefused }),
    answers<ReconPreparedPlayback | ReconRefusal>(),
  ),
  reconPurgeProxyCache: channel(
    'recon:purgeProxyCache',
    'investigator',
    nothing,
    answers<ReconPurgeResult>(),
  ),

  reconMapArtifactList: channel(
    'recon:mapArtifactList',
    'viewer',
    ofSession,
    answers<readonly ReconMapArtifactCandidate[]>(),
  ),
  reconMapClipList: channel('recon:mapClipList', 'viewer', ofSession, answers<readonly ReconMapClip[]>()),
  reconMapClipScene: channel('recon:mapClipScene', 'viewer', ofMapClip, answers<ReconMapClipScene>()),
  reconMapClipAdd: channel(
    'recon:mapClipAdd',
    'investigator',
    (sessionId: number, mapArtifactId: string) => ({ sessionId, mapArtifactId }),
    answers<ReconMapClipAdded>(),
  ),
  reconMapClipUpdate: channel(
    'recon:mapClipUpdate',
    'investigator',
    (mapClipId: number, patch: ReconMapClipPatch) => ({ mapClipId, patch }),
    done,
  ),
  reconMapClipRemove: channel('recon:mapClipRemove', 'investigator', ofMapClip, done),

  reconTemplateList: channel(
    'recon:templateList',
    'viewer',
    (category?: string) => ({ category }),
    answers<readonly ReconMappingTemplate[]>(),
  ),
  reconTemplateSave: channel(
    'recon:templateSave',
    'investigator',
    (name: string, category: string, mappedHeaders: MappedHeaders, dateOrder: DateOrder) => ({
      name,
      category,
      mappedHeaders,
      dateOrder,
    }),
    done,
  ),
  reconTemplateDelete: channel('recon:templateDelete', 'investigator', (name: string) => ({ name }), done),

  reconGetDiagnostics: channel('recon:getDiagnostics', 'investigator', nothing, answers<ReconDiagnostics>()),
  reconExportPdf: channel(
    'recon:exportPdf',
    'investigator',
    (sessionId: number, actor?: string) => ({ sessionId, actor }),
    answers<GeneratedExport | ReconCanceled | ReconRefusal>(),
  ),
} as const;

/** Registered only so that the host refuses them with its own sentence; the bridge has no member for them. */
export const closedReconChannels = {
  reconSourceAddByPath: channel('recon:sourceAddByPath', 'investigator', nothing, answers<ReconRefusal>()),
} as const;
