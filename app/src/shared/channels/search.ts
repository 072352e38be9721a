/*
 * Declares the one call that sends a search text and gets the result back.
 */
import type { GlobalSearchResult } from '../search/search-result.ts';
import { answers, channel } from './define.ts';

export const searchChannels = {
  globalSearch: channel(
    'globalSearch:query',
    'viewer',
    (query: string) => ({ query }),
    answers<GlobalSearchResult>(),
  ),
} as const;
