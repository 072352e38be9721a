/** The records of timeline reconstruction, as the host answers them. Times are ISO instants in UTC. */

/** Begins the message of every audit row about a change of a reconstruction, and of no other row of a case. */
export const RECON_CHANGE = 'Reconstruction ';

/** Of dates like 03/04/24. `auto`: as the log's own dates prove it. */
export type DateOrder = 'auto' | 'dmy' | 'mdy' | 'ymd';

/** Which unified field each column of a log fills, by the column's header. */
export type MappedHeaders = Readonly<Record<string, string>>;

export interface ReconSession {
  readonly id: number;
  readonly caseId: number;
  readonly title: string;
  readonly notes: string;
  readonly incidentStart: string | null;
  readonly incidentEnd: string | null;
  /** Written and read by the page alone. */
  readonly viewStateJson: string | null;
  readonly createdAt: string;
  readonly updatedAt: string;
}

/** One imported log. */
export interface ReconSource {
  readonly id: number;
  readonly sessionId: number;
  readonly category: string;
  readonly sourceName: string;
  readonly originalName: string | null;
  readonly filePath: string;
  readonly fileSize: number;
  readonly fileHash: string;
  readonly rowCount: number;
  readonly originalHeaders: readonly string[];
  readonly mappedHeaders: MappedHeaders;
  readonly dateOrder: DateOrder;
  readonly templateName: string | null;
  readonly mappingConfidence: number;
  readonly parseWarnings: readonly string[];
  /** Added to each time of the log, for a clock that ran wrong. */
  readonly timeOffsetSeconds: number;
  readonly activeStart: string | null;
  readonly activeEnd: string | null;
  /** Orders events of equal time; lower comes first. */
  readonly sourcePrecedence: number;
  /** The zone in which its times were read; null if they name their own, or were read before this was kept. */
  readonly timeZone: string | null;
  readonly eventCount: number;
  readonly createdAt: string;
  readonly updatedAt: string;
}

export interface ReconEvent {
  readonly id: number;
  readonly sessionId: number;
  readonly sourceId: number;
  readonly category: string;
  /** As the log says it. */
  readonly originalTs: string;
  readonly parsedTs: string;
  /** `parsedTs` with the source's offset; empty when the log's text is no time. */
  readonly reconTs: string;
  readonly eventType: string;
  readonly title: string;
  readonly description: string;
  readonly sourceSystem: string;
  readonly device: string;
  readonly person: string;
  readonly location: string;
  readonly vehicle: string;
  readonly organization: string;
  /** The log's whole row, by header. */
  readonly rawPayload: Readonly<Record<string, string>>;
  readonly isExcluded: boolean;
  readonly excludeReason: string;
  /** The log's own value of each text that was corrected. */
  readonly correctedFields: Readonly<Record<string, unknown>>;
  readonly reviewNote: string;
  readonly manualOrderOverride: number;
  readonly sourcePrecedence: number;
  readonly conflictFlag: boolean;
  readonly editedAt: string | null;
  readonly editedBy: string | null;
}

/** One imported video. */
export interface ReconClip {
  readonly id: number;
  readonly sessionId: number;
  readonly filePath: string;
  readonly fileSize: number;
  readonly label: string;
  readonly originalName: string | null;
  readonly durationMs: number;
  /** When the recording began and ended; null until somebody has given its start. */
  readonly clipStartAt: string | null;
  readonly clipEndAt: string | null;
  /** Where the timeline shows it until then, so that it can be played and dragged. No page or paper names this time. */
  readonly assumedStartAt: string | null;
  readonly trimInMs: number;
  readonly trimOutMs: number | null;
  readonly isPinned: boolean;
  readonly notes: string;
  readonly fileHash: string | null;
  readonly createdAt: string;
  readonly updatedAt: string;
  /** Set for a file type that can't be played. */
  readonly playbackUnavailable?: true;
  readonly playbackUnavailableReason?: string;
}

/** A locked incident map on the timeline. */
export interface ReconMapClip {
  readonly id: number;
  readonly sessionId: number;
  readonly mapArtifactId: string;
  readonly label: string;
  readonly durationMs: number;
  readonly clipStartAt: string | null;
  readonly clipEndAt: string | null;
  readonly isPinned: boolean;
  readonly createdAt: string;
  readonly updatedAt: string;
}

/** A column mapping that the user has saved under a name, for every case. */
export interface ReconMappingTemplate {
  readonly id: number;
  readonly name: string;
  readonly category: string;
  readonly mappedHeaders: MappedHeaders;
  readonly dateOrder: DateOrder;
  readonly createdAt: string;
  readonly updatedAt: string;
}
