/*
 * Packs an answer, passes each part through JSON and feeds the row messages to a reader until one
 * without `rows` finishes it.
 */
import { createAnswerReader, packAnswer } from './packed-rows.ts';

/** The answer as the page gets it. */
export function readAnswer(answer: unknown): unknown {
  const reader = createAnswerReader();
  for (const part of packAnswer(answer)) {
    const message = JSON.parse(typeof part === 'string' ? part : JSON.stringify(part));
    if (!('rows' in message)) return reader.finish(message);
    reader.add(message);
  }
  throw new Error('The answer has no end.');
}
