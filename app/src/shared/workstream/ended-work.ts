import { readList, readRecord, readText } from '../values/read.ts';

/** How a user's work has ended while they were away, as File activity shows it. */
export interface EndedWork {
  /** Names the operation on the page that has begun the work; '' if that page is gone. */
  readonly operationId: string;
  readonly title: string;
  readonly hasFailed: boolean;
  readonly outcome: string;
  readonly details: readonly string[];
}

const MAX_ENTRIES = 20;
const MAX_DETAILS = 600;
const MAX_LENGTH = 1000;

const readLine = (value: unknown): string => readText(value).slice(0, MAX_LENGTH);

export const readEndedWork = (value: unknown): EndedWork[] =>
  readList(value)
    .slice(-MAX_ENTRIES)
    .map(readRecord)
    .map(({ operationId, title, hasFailed, outcome, details }) => ({
      operationId: readLine(operationId),
      title: readLine(title),
      hasFailed: hasFailed === true,
      outcome: readLine(outcome),
      details: readList(details).slice(0, MAX_DETAILS).map(readLine),
    }));
