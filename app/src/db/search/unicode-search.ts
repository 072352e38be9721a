import type { Database } from 'better-sqlite3-multiple-ciphers';
import { searchForm } from '../../shared/text.ts';

/**
 * Lets the connection's statements call `qel_unicode_includes`, which compares texts as `searchForm` does. A worker passes
 * `throwIfClosing`, since a search that finds nothing looks through a whole table.
 */
export function addUnicodeSearch(db: Database, throwIfClosing = () => {}): void {
  db.function('qel_unicode_includes', { deterministic: true }, (haystack, needle) => {
    throwIfClosing();
    return Number(searchForm(haystack).includes(searchForm(needle)));
  });
}
