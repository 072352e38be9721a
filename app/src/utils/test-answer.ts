/*
 * Passes an answer through packing and reading within one process: parts that have a `stretch` are
 * added, and the first without one finishes the reader.
 */
import { createAnswerReader } from '../shared/packed-rows.ts';
import { packAnswer } from './pack-answer.ts';

/** The answer as the page gets it. */
export function readAnswer(answer: unknown, reader = createAnswerReader()): Promise<unknown> {
  for (const part of packAnswer(answer)) {
    const message = JSON.parse(typeof part === 'string' ? part : JSON.stringify(part));
    if (!('stretch' in message)) return reader.finish(message);
    reader.add(message);
  }
  throw new Error('The answer has no end.');
}
