import type { DatabaseFile } from '../../db/backup/database-jobs.ts';
import type { PackOptions } from '../../db/recon/event-lists.ts';
import type { EventsCsvRequest, ReconEventSummary, WrittenEventsCsv } from '../../db/recon/event-reports.ts';
import type { PackedReconEvents } from '../../shared/recon/event-columns.ts';
import type { ReconCandidateMapping, ReconParseResult } from '../../shared/recon/recon-answers.ts';
import type { MappedHeaders, ReconEvent, ReconMappingTemplate } from '../../shared/recon/recon-records.ts';
import type { LogFile } from './logs/read-log.ts';
import type { LogSurvey } from './logs/survey-log.ts';

export interface GuessedColumns {
  readonly mappedHeaders: MappedHeaders;
  /** By header, from 0, unmapped, to 1, set by a template. */
  readonly confidence: Readonly<Record<string, number>>;
  /** The template that was applied to the guess. */
  readonly template: ReconMappingTemplate | null;
  /** Whether the template is for a log with exactly these columns. */
  readonly isExactTemplate: boolean;
}

/** Work on whole logs and their events. It takes as long as the log is large, so it never runs on the host's thread. */
export interface ReconJobs {
  /** Reads a log once. With `mappedHeaders`, the columns are not guessed for the inference. */
  readonly surveyLog: {
    readonly payload: LogFile & {
      readonly mappedHeaders?: MappedHeaders;
      readonly category?: string;
      readonly templates?: readonly ReconMappingTemplate[];
    };
    readonly result: LogSurvey<GuessedColumns>;
  };
  /** Replaces the source's events by those of its log. */
  readonly parseLog: {
    readonly payload: DatabaseFile &
      LogFile & {
        readonly sessionId: number;
        readonly sourceId: number;
        readonly actor: string;
        readonly mapping: ReconCandidateMapping;
        /** Whether the mapping is new, and becomes the source's. */
        readonly isNewMapping: boolean;
      };
    readonly result: Omit<ReconParseResult, 'ok'>;
  };
  readonly updateSource: {
    readonly payload: DatabaseFile & {
      readonly sourceId: number;
      readonly patch: unknown;
      readonly actor: string;
    };
    readonly result: undefined;
  };
  readonly removeSource: {
    readonly payload: DatabaseFile & { readonly sourceId: number; readonly actor: string };
    readonly result: undefined;
  };
  readonly deleteSession: {
    readonly payload: DatabaseFile & { readonly sessionId: number; readonly actor: string };
    readonly result: undefined;
  };
  /** Reads events on a read-only connection. */
  readonly listEvents: {
    readonly payload: DatabaseFile & { readonly sessionId: number; readonly includeExcluded: boolean };
    readonly result: ReconEvent[];
  };
  readonly packEvents: {
    readonly payload: DatabaseFile & { readonly sessionId: number } & PackOptions;
    readonly result: PackedReconEvents;
  };
  /** The same for what reports say of a session's events. */
  readonly summarizeEvents: {
    readonly payload: DatabaseFile & { readonly sessionId: number };
    readonly result: ReconEventSummary;
  };
  readonly writeEventsCsv: {
    readonly payload: DatabaseFile & EventsCsvRequest;
    readonly result: WrittenEventsCsv;
  };
}
