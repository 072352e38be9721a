/*
 * Tests the evidence library on real SQLite databases: filters, summary, day limits, paging and
 * kept results. Most tests fill a database through `openLibrary` and name the expected items by
 * their ids, which follow the order of insertion. The last test opens one database file twice,
 * since it needs two connections that write in turn.
 */
import assert from 'node:assert/strict';
import { mkdtempSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { openQelDb } from '../qel-db.ts';
import { openTestDatabase } from '../test-database.ts';
import { createEvidenceLibrary } from './evidence-library.ts';
import type { EvidenceRow } from './evidence-statements.ts';
import type { LibraryOptions } from './library-query.ts';

/** The items get ids from 1 and belong to case 1 unless they say otherwise. Case 3 is archived. */
function openLibrary(items: readonly Partial<EvidenceRow>[]) {
  const { db, unit } = openTestDatabase({}, { title: 'Harbour' }, { archived: 1, status: 'Archived' });
  for (const item of items) {
    // The columns come from the item's own keys, so a field left out gets the default of the
    // table. `case_id` stands first and is overridden when the item names a case.
    const columns = Object.keys({ case_id: 1, ...item });
    const values = columns.map((column) => `:${column}`);
    db.prepare(`INSERT INTO evidence (${columns}) VALUES (${values})`).run({ case_id: 1, ...item });
  }
  const library = createEvidenceLibrary(unit);
  function assertFinds(rows: readonly [LibraryOptions, ids: number[]][]): void {
    for (const [options, ids] of rows) {
      const { items: found, total } = library.listEvidenceLibrary(options);
      // Comparing the total with the number of ids checks the separate count query against the
      // page. `sort()` compares numbers as text, which keeps the expected order as long as the ids
      // have one digit.
      assert.deepEqual([found.map(({ id }) => id).sort(), total], [ids, ids.length], JSON.stringify(options));
    }
  }
  return { ...library, db, assertFinds };
}

test('filters and summary cover the items of open cases', () => {
  // Item 7 matches several filters below but lies in the archived case, so it must appear in no
  // result, summary or count.
  const { db, assertFinds, listEvidenceLibrary, getEvidenceUsageCounts } = openLibrary([
    { stored_name: 'CLIP.MP4', size_bytes: 5, flags_json: '["Key"]', doc_type: ' evd ' },
    { original_name: 'Cafe\u0301.png', item_type: 'evidence_file', flags_json: ' [] ', doc_type: 'EVD' },
    { stored_name: 'a', mime_type: 'application/vnd.oasis.opendocument.spreadsheet', doc_type: 'übg' },
    { stored_name: '100%.pdf', size_bytes: 7, case_id: 2, priority_tag: '__proto__' },
    { stored_name: 'call.wav', mime_type: 'audio/wav' },
    { stored_name: 'Knife.jpg', item_type: 'physical' },
    { stored_name: 'archived.mp4', size_bytes: 100, case_id: 3, doc_type: 'EVD', flags_json: '["Key"]' },
  ]);
  // The note of item 1 is just a space and a line feed and doesn't count as a comment, which
  // leaves item 5 as the one with a comment.
  db.exec(
    "INSERT INTO evidence_notes (evidence_id, note) VALUES (1, char(32, 10)), (5, 'ÜBER'), (7, 'über')",
  );
  // Unknown filter values and a malformed date are ignored and don't empty the list. A search
  // ignores case and finds a composed É in a decomposed one, yet “cafe.” doesn't match “Café.”.
  // Because the searched columns are joined by spaces, “case-2 harb” can run from the case number
  // into the title, and “%” is plain text, not a wildcard.
  assertFinds([
    [{ fileType: 'video' }, [1]],
    [{ fileType: 'images' }, [2]],
    [{ fileType: 'spreadsheets' }, [3]],
    [{ fileType: 'documents' }, [4]],
    [{ fileType: 'other' }, [5]],
    [{ itemType: 'coc' }, [2, 6]],
    [{ flag: 'flagged' }, [1]],
    [{ flag: 'hasComments' }, [5]],
    [{ caseId: 2 }, [4]],
    [{ caseId: 3 }, []],
    [{ fileType: 'x', flag: 'x', itemType: 'x', dateFrom: '1.1.2030' }, [1, 2, 3, 4, 5, 6]],
    [{ search: ' CAF\u00c9 ' }, [2]],
    [{ search: 'cafe.' }, []],
    [{ search: 'über' }, [5]],
    [{ search: 'case-2 harb' }, [4]],
    [{ search: '%' }, [4]],
    [{ search: 'evd', itemType: 'coc' }, [2]],
  ]);
  // The summary ignores the search: nothing is found, yet it covers the six open items. Their size
  // is 5 + 7 = 12, without the 100 of the archived one. The file types add up to five, as the
  // physical item 6 has none despite its “.jpg” name.
  assert.deepEqual(listEvidenceLibrary({ search: 'nothing' }).summary, {
    total: 6,
    totalSizeBytes: 12,
    flagged: 1,
    hasComments: 1,
    coc: 2,
    fileTypes: { video: 1, images: 1, spreadsheets: 1, documents: 1, other: 1 },
    cases: [
      { id: 1, caseNo: 'CASE-1', caseTitle: '', count: 5 },
      { id: 2, caseNo: 'CASE-2', caseTitle: 'Harbour', count: 1 },
    ],
  });
  // Codes are counted trimmed and in upper case, so “ evd ” and “EVD” make 2.
  assert.deepEqual(getEvidenceUsageCounts(), {
    docTypes: { '': 3, EVD: 2, ÜBG: 1 },
    priorities: { '': 5, __PROTO__: 1 },
    classifications: { '': 6 },
  });
});

test("a time with a zone is filtered by the user's day, any other by its own date", () => {
  const { assertFinds } = openLibrary([
    { event_at: '2026-09-24T02:00:00' },
    { event_at: '2026-09-24T02:00:00Z' },
    { event_at: '2026-09-25T05:00:00+02:00' },
    { event_at: '2026/09/24 12:00Z' },
    { event_at: '', created_at: '2026-09-25T04:00:00.000Z' },
    { event_at: 'now' },
  ]);
  const day = { dateFrom: '2026-09-24', dateTo: '2026-09-24' };
  // The day in New York runs from 04:00 UTC to just before 04:00 UTC. Item 2, at 02:00 UTC, is too
  // early; item 3 is 03:00 UTC on the 25th and still belongs to it; item 5 has no event time, and
  // its creation time falls exactly on the excluded end.
  const newYork = { dateFromUtc: '2026-09-24T04:00:00.000Z', dateToUtcExclusive: '2026-09-25T04:00:00.000Z' };
  assertFinds([
    [{ ...day, ...newYork }, [1, 3, 4]],
    [day, [1, 2]],
  ]);
});

test('pages skip and repeat no item, whatever the times look like', () => {
  const odd = [{ event_at: '24/09/2026 10:00' }, {}, { event_at: '😀'.repeat(12), created_at: 'yesterday' }];
  const { listEvidenceLibrary } = openLibrary(
    Array.from({ length: 1000 }, (_none, index) => odd[index % 3] ?? {}),
  );
  const orders = ['asc', 'desc'].map((sortDate) => {
    const pages = [listEvidenceLibrary({ sortDate })];
    // The loop also visits the pages pushed while it runs, so it follows the cursors until a page
    // has none.
    for (const { nextCursor: cursor } of pages)
      if (cursor) pages.push(listEvidenceLibrary({ sortDate, cursor }));
    // The fourth page is full as well, but must report no next page.
    assert.deepEqual(
      pages.map((page) => [page.items.length, page.total, page.hasNext]),
      [true, true, true, false].map((hasNext) => [250, 1000, hasNext]),
    );
    return pages.flatMap((page) => page.items.map(({ id }) => id));
  });
  assert.equal(new Set(orders[0]).size, 1000);
  assert.deepEqual(orders[0]?.slice(0, 2), [2, 5]);
  // Many items share a date, so an exact reversal requires that ties are broken in the sort
  // direction too.
  assert.deepEqual(orders[0], orders[1]?.toReversed());

  const forged = (fields: object) =>
    Buffer.from(JSON.stringify({ date: '', createdAt: '', id: 1, sortDate: 'asc', ...fields })).toString(
      'base64url',
    );
  // The first cursor is genuine but comes from the default descending order, so it can't continue
  // an ascending list.
  for (const cursor of [
    listEvidenceLibrary().nextCursor,
    '!',
    {},
    forged({ id: 0 }),
    forged({ date: 'x'.repeat(11) }),
  ]) {
    assert.throws(() => listEvidenceLibrary({ sortDate: 'asc', cursor }), {
      message: 'Invalid Evidence Library cursor.',
    });
  }
});

test('counts and search results follow the changes of this process and of another', (t) => {
  const dbPath = join(mkdtempSync(join(tmpdir(), 'library-')), 'qel.sqlite');
  const [ours, theirs] = [openQelDb({ dbPath }), openQelDb({ dbPath })];
  for (const { db } of [ours, theirs]) t.after(() => db.close());
  ours.db.exec("INSERT INTO cases (case_no, status) VALUES ('C1', 'Active')");
  // The second round is the decisive one: the search is unchanged and the other connection has
  // written, so a result kept from the first round would still say 1 instead of 2.
  for (const [index, writer] of [ours, theirs, ours].entries()) {
    writer.addEvidence(1, { originalName: 'Knife' });
    const { total, summary } = ours.listEvidenceLibrary({ search: 'knife' });
    assert.deepEqual([total, summary.total], [index + 1, index + 1]);
  }
});
