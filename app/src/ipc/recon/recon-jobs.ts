import type { DatabaseFile } from '../../db/backup/database-jobs.ts';
import type { LogRowRange } from '../../db/own-log-rows.ts';
import type { PackOptions } from '../../db/recon/event-lists.ts';
import type { EventsCsvRequest, ReconEventSummary, WrittenEventsCsv } from '../../db/recon/event-reports.ts';
import type { ParsedLogFile } from '../../db/recon/parsed-log.ts';
import type { ParsedLog } from '../../db/recon/recon-sources.ts';
import type { PackedReconEvents } from '../../shared/recon/event-columns.ts';
import type { ReconCandidateMapping, ReconParseResult } from '../../shared/recon/recon-answers.ts';
import type { ReconEvent, ReconMappingTemplate } from '../../shared/recon/recon-records.ts';
import type { LogReading } from './logs/log-events.ts';
import type { LogFile } from './logs/read-log.ts';
import type { LogSurvey } from './logs/survey-log.ts';

export type RecordToRemove =
  | { readonly clipId: number }
  | { readonly sourceId: number }
  /** `expected` holds a `ReconSessionContent`. */
  | { readonly sessionId: number; readonly expected: unknown };

export interface GuessedColumns extends LogReading {
  /** By header, from 0, unmapped, to 1, set by a template. */
  readonly confidence: Readonly<Record<string, number>>;
  /** The template that was applied to the guess. */
  readonly template: ReconMappingTemplate | null;
  /** Whether the template is for a log with exactly these columns. */
  readonly isExactTemplate: boolean;
}

export interface ReadLog extends Omit<ParsedLog, 'timeZone'>, Omit<ReconParseResult, 'ok'> {
  /** Whether any time of the log names no zone. */
  readonly isZoneAssumed: boolean;
}

/** What a job returns that writes to the case database, with its audit rows, which are the host's own. */
export interface Written<Answer = undefined> {
  readonly answer: Answer;
  readonly logRows: readonly LogRowRange[];
}

/** Work on whole logs and their events. It takes as long as the log is large, so it never runs on the host's thread. */
export interface ReconJobs {
  /** Reads a log once. With `mapping`, its times are read by that, and not by the guess. */
  readonly surveyLog: {
    readonly payload: LogFile & {
      readonly timeZone: string;
      readonly mapping?: Omit<LogReading, 'timeZone'>;
      readonly category?: string;
      readonly templates?: readonly ReconMappingTemplate[];
    };
    readonly result: LogSurvey<GuessedColumns>;
  };
  /** Writes the events of a log to a file, from which `storeLog` puts them into the case database. */
  readonly readLog: {
    readonly payload: LogFile & LogReading & { readonly events: ParsedLogFile };
    readonly result: ReadLog;
  };
  /** Replaces the source's events by those of its log. */
  readonly storeLog: {
    readonly payload: DatabaseFile & {
      readonly sessionId: number;
      readonly sourceId: number;
      readonly actor: string;
      readonly log: ParsedLog & { readonly file: ParsedLogFile };
      /** A new mapping, which becomes the source's. */
      readonly mapping: ReconCandidateMapping | undefined;
    };
    readonly result: Written;
  };
  readonly updateSource: {
    readonly payload: DatabaseFile & {
      readonly sourceId: number;
      readonly patch: unknown;
      readonly actor: string;
    };
    readonly result: Written;
  };
  /** Removes a record with its originals. Returns a warning for the user if a file is still there, else ''. */
  readonly remove: {
    readonly payload: DatabaseFile & RecordToRemove & { readonly dataDir: string; readonly actor: string };
    readonly result: Written<string>;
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
