import { endSearch, readSearchTexts, searchInWorker } from '../../db/search/search-jobs.ts';
import { searchChannels } from '../../shared/channels/search.ts';
import { readText } from '../../shared/values/read.ts';
import { writtenAnswer } from '../../utils/pack-answer.ts';
import { logFor } from '../../utils/rolling-log.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import type { CaseDatabase } from '../workspace/case-database.ts';
import { caseDatabaseFile } from '../workspace/encryption/case-db-security.ts';

/** Reads what the search needs as soon as the workspace is open, so that the first search finds it in memory. */
export function prepareSearch(caseDb: CaseDatabase): void {
  readSearchTexts(caseDatabaseFile(caseDb)).catch((error) =>
    logFor('ipc').info('The texts for the search were not read to the end.', error),
  );
}

export function registerSearchArea({ attach, caseDb }: Pick<IpcHandlerContext, 'attach' | 'caseDb'>): void {
  caseDb.beforeClose(endSearch);
  attach(searchChannels, {
    'globalSearch:query': async ({ query }, { assertCurrent }) => {
      caseDb.ensureDb();
      const found = await searchInWorker(caseDatabaseFile(caseDb), readText(query));
      assertCurrent(); // The user may have signed out meanwhile.
      return writtenAnswer(found);
    },
  });
}
