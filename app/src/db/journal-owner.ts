import { closeSync, openSync, readSync, statSync } from 'node:fs';
import { IDENTITY_BYTES, identityOf } from './first-page.ts';

const HEAD_BYTES = 32;
const SMALLEST_PAGE = 512;

/**
 * Whether a write-ahead log (`-wal`) or rollback journal (`-journal`) surely belongs to the database with this identity, and
 * not to the one that lies beside it now. A first page in it tells. Without one, the log's database has kept its size, which
 * is then compared. False in doubt.
 */
export function isJournalOf(identity: string, journal: string, dbPath: string): boolean {
  const file = openSync(journal, 'r');
  const read = (position: number, length: number): Buffer => {
    const bytes = Buffer.alloc(length);
    return bytes.subarray(0, readSync(file, bytes, 0, length, position));
  };
  try {
    const head = read(0, HEAD_BYTES);
    if (head.length < HEAD_BYTES) return false;
    const isLog = journal.endsWith('-wal');
    const pageSize = head.readUInt32BE(isLog ? 8 : 24);
    if (pageSize < SMALLEST_PAGE) return false;
    const [first, before, after] = isLog ? [HEAD_BYTES, 24, 0] : [head.readUInt32BE(20), 4, 4];
    let pageCount = 0;
    let hasFirstPage = false;
    for (let at = first; ; at += before + pageSize + after) {
      const record = read(at, before + IDENTITY_BYTES);
      if (record.length < before + IDENTITY_BYTES) break;
      if (isLog) pageCount ||= record.readUInt32BE(4); // Zero until the change is complete.
      if (record.readUInt32BE(0) !== 1) continue;
      if (identityOf(record.subarray(before)) === identity) return true;
      hasFirstPage = true;
    }
    return !hasFirstPage && pageCount > 0 && pageCount * pageSize !== statSync(dbPath).size;
  } finally {
    closeSync(file);
  }
}
