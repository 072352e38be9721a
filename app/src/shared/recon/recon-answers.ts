/** What the reconstruction channels take and answer beside the records themselves. */
import type { MergeOutcome } from '../cases/note-merge.ts';
import type {
  DateOrder,
  MappedHeaders,
  ReconClip,
  ReconEvent,
  ReconMapClip,
  ReconSession,
  ReconSource,
} from './recon-records.ts';

export interface ReconRefusal {
  readonly ok: false;
  /** A whole sentence for the user. */
  readonly reason: string;
}

/** The user closed the system dialog. */
export interface ReconCanceled {
  readonly ok: false;
  readonly canceled: true;
  readonly reason?: never;
}

export interface ReconDone {
  readonly ok: true;
}

export interface ReconRemoved extends ReconDone {
  /** Tells the user which files are still on disk, and why. */
  readonly cleanupWarning?: string;
}

/** The logs and videos of a session, by ascending id, as the user saw them before agreeing to their deletion. */
export interface ReconSessionContent {
  readonly sourceIds: readonly number[];
  readonly clipIds: readonly number[];
}

type Ids = readonly { readonly id: number }[];
const idsOf = (records: Ids): readonly number[] =>
  records.map(({ id }) => id).sort((one, other) => one - other);

export const sessionContent = (sources: Ids, clips: Ids): ReconSessionContent => ({
  sourceIds: idsOf(sources),
  clipIds: idsOf(clips),
});

export interface ReconCreated extends ReconDone {
  readonly id: number;
}

type Patch<Row, Fields extends keyof Row> = { readonly [Field in Fields]?: Row[Field] | null | undefined };

export type ReconSessionPatch = Patch<
  ReconSession,
  'title' | 'notes' | 'incidentStart' | 'incidentEnd' | 'viewStateJson'
> & {
  /** The notes being replaced, so that another user's changes are merged in. */
  readonly expected?: Partial<Pick<ReconSession, 'title' | 'notes'>> | undefined;
};

export interface ReconSessionUpdated extends ReconDone, MergeOutcome {
  /** What is stored now, if the patch has notes. */
  readonly notes?: string;
}

export type ReconSourcePatch = Patch<
  ReconSource,
  | 'category'
  | 'sourceName'
  | 'originalHeaders'
  | 'mappedHeaders'
  | 'dateOrder'
  | 'templateName'
  | 'mappingConfidence'
  | 'parseWarnings'
  | 'timeOffsetSeconds'
  | 'activeStart'
  | 'activeEnd'
  | 'sourcePrecedence'
> & {
  /** The clock offset that the user saw. Another one is not replaced. */
  readonly expected?: Pick<ReconSource, 'timeOffsetSeconds'> | undefined;
};

type CorrectedField =
  | 'eventType'
  | 'title'
  | 'description'
  | 'device'
  | 'person'
  | 'location'
  | 'reviewNote'
  | 'isExcluded'
  | 'excludeReason'
  | 'manualOrderOverride';

/** An analyst's correction. */
export type ReconEventPatch = Patch<ReconEvent, CorrectedField> & {
  /** The values being replaced, of every field that the patch has. */
  readonly expected?: Partial<Pick<ReconEvent, CorrectedField>>;
};

export type ReconClipPatch = Patch<
  ReconClip,
  'label' | 'durationMs' | 'clipStartAt' | 'clipEndAt' | 'trimInMs' | 'trimOutMs' | 'isPinned' | 'notes'
> & {
  /** The texts that are being replaced. */
  readonly expected?: Partial<Pick<ReconClip, 'label' | 'notes'>>;
};

export type ReconMapClipPatch = Patch<ReconMapClip, 'label' | 'clipStartAt' | 'isPinned'> & {
  /** The label that is being replaced. */
  readonly expected?: Pick<ReconMapClip, 'label'>;
};

/** What the numeric dates of a log prove about their order. */
export type DateOrderInference = 'none' | 'ambiguous' | 'dmy' | 'mdy' | 'conflict';

/** Which field each column fills, and how dates like 03/04/2024 are read. */
export interface ReconCandidateMapping {
  readonly mappedHeaders: MappedHeaders;
  readonly dateOrder: DateOrder;
  /** In which times without a zone are read. Needed only if the preview offers several. */
  readonly timeZone?: string | undefined;
  /** How the log had been read when the page showed its mapping. */
  readonly expected?: Pick<ReconSource, 'mappedHeaders' | 'dateOrder' | 'timeZone'> | undefined;
}

/** The time of the first row that has one. */
export interface FirstLogTime {
  /** As the log has it. */
  readonly text: string;
  /** Null if the text is no time. */
  readonly readAs: string | null;
  /** Null if the log itself names the zone. */
  readonly assumedTimeZone: string | null;
}

/** The first rows of a log, and how sure the guess of each column is: from 0, unmapped, to 1. */
interface MappedPreview extends ReconDone {
  readonly headers: readonly string[];
  readonly preview: readonly Readonly<Record<string, string>>[];
  readonly mapping: MappedHeaders;
  readonly confidence: Readonly<Record<string, number>>;
  readonly dateOrderInference: DateOrderInference;
  /** The user must choose the order of day and month before the log can be parsed. */
  readonly dateOrderRequired: boolean;
  readonly firstTime: FirstLogTime | null;
  /**
   * Among these the user must choose for times that name no zone, because other logs of the reconstruction were read in
   * another one than this computer's, which comes first. Empty if nothing needs to be chosen.
   */
  readonly timeZones: readonly string[];
}

export interface ReconSourceImportResult extends MappedPreview {
  readonly sourceId: number;
  readonly dateOrder: DateOrder;
  /** The template that was applied because its columns are exactly the log's. */
  readonly autoTemplate: string | null;
  /** The log can be parsed as it is stored, without asking the user. */
  readonly autoParse: boolean;
  /** The category's only template, from which the mapping was filled in. */
  readonly prefillTemplate: string | null;
  readonly category: string;
  readonly categoryAdjustedFrom: null;
  /** The log is saved, but temporary files were left for recovery. */
  readonly cleanupIncomplete?: true;
}

export interface ReconSourcePreview extends MappedPreview {
  readonly dateOrderSuggestion: DateOrder;
  /** The one of `timeZones` in which the log was read before; null if there is none. */
  readonly timeZone: string | null;
}

export interface ReconParseResult extends ReconDone {
  readonly eventCount: number;
  readonly parseFailures: number;
  /** Of the log, without its clock offset; null if no event has a time. */
  readonly firstTime: string | null;
  readonly lastTime: string | null;
  /** What of the log couldn't be read, and where, for the user; empty if all was. */
  readonly notice: string;
  readonly warnings: readonly string[];
}

export interface ReconClipAddResult {
  /** Whether any clip was added. */
  readonly ok: boolean;
  readonly ids: readonly number[];
  readonly rejected: readonly { readonly fileName: string; readonly reason: string }[];
  readonly reason: string | null;
  /** The session's clips after the import; absent if they could not be read. */
  readonly clips?: readonly ReconClip[];
  readonly cleanupIncomplete?: true;
  readonly canceled?: never;
}

export type ReconClipProbeResult =
  | { readonly ok: true; readonly durationMs: number }
  | { readonly ok: false; readonly durationMs: 0; readonly reason: string };

export interface ReconClipPlaybackUrl extends ReconDone {
  readonly clipId: number;
  readonly playbackUrl: string;
  /**
   * The browser may play this file without its picture or its sound, and reports no error. Handle it as one: prepare
   * the clip.
   */
  readonly needsPreparation: boolean;
}

/** `cached`: a prepared copy can be played. `stale-profile`: there is one, but made by older rules. */
export interface ReconPlaybackProxyStatus extends ReconDone {
  readonly status: 'cached' | 'stale-profile' | 'missing';
  readonly outPath: string | null;
  readonly playbackUrl: string | null;
  readonly strategy: 'cached' | null;
  readonly profileVersion: string;
  readonly cacheKey: string;
}

export interface ReconPreparedPlayback extends ReconDone {
  readonly outPath: string;
  readonly playbackUrl: string;
  readonly strategy: 'cached' | 'remux' | 'transcode';
}

export interface ReconPurgeResult extends ReconDone {
  readonly purged: number;
  readonly errors: number;
}

/** One piece of media work of this run of the application. */
export interface MediaDiagnosticsEntry {
  readonly clipId: number | null;
  readonly filePath: string;
  readonly strategy: 'probe' | 'remux' | 'transcode' | null;
  readonly codec: string | null;
  readonly container: string;
  readonly probeMs: null;
  readonly prepareMs: number | null;
  readonly error: string | null;
  readonly timestamp: string;
}

export interface ReconDiagnostics extends ReconDone {
  /** Oldest first. */
  readonly entries: readonly MediaDiagnosticsEntry[];
  readonly logPath: string;
}

/** A map sheet of the case, and whether its locked map can join the timeline. */
export interface ReconMapArtifactCandidate {
  readonly workspaceId: string;
  readonly workspaceName: string;
  readonly locked: boolean;
  readonly mapArtifactId: string | null;
  readonly lockedAt: string | null;
  /** '' without a picture. */
  readonly thumbnailDataUri: string;
  readonly movingMarkerCount: number;
  readonly durationMs: number;
  readonly sceneType: string;
  readonly enabled: boolean;
  /** Why it can't be added, else ''. */
  readonly reason: string;
}

export interface ReconMapClipScene {
  readonly mapClipId: number;
  readonly mapArtifactId: string;
  readonly mapArtifactSha256: string;
  /** As it was stored when the map was locked. */
  readonly scene: unknown;
  /** '' for a scene without a building plan. */
  readonly planDataUri: string;
}

export interface ReconMapClipAdded extends ReconCreated {
  readonly clips: readonly ReconMapClip[];
}
