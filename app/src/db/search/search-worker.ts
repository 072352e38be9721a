/*
 * Answers search jobs from one set of case texts that lives as long as the worker, so a search
 * after `readTexts` reads only the cases changed since.
 */
import type { PackedAnswer } from '../../shared/packed-rows.ts';
import { answerReadingJobs } from '../database-reader.ts';
import type { SearchJobs } from './search-jobs.ts';
import { createSearchTexts } from './search-texts.ts';

const texts = createSearchTexts();

answerReadingJobs<SearchJobs>({
  readTexts(db, _, throwIfClosing) {
    texts.update(db, throwIfClosing);
    return undefined;
  },
  search: (db, { query }, throwIfClosing) =>
    JSON.stringify({ answer: texts.search(db, query, throwIfClosing) } satisfies PackedAnswer),
});
