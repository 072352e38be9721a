/*
 * Fills a workspace with enough data to measure a busy one: a large case among thousands of old
 * ones. The case is created through the application, which gives it its id; files, people, tasks,
 * findings, comments and log entries are then written straight into the database under that id.
 * Times count back from now, so the row with number 0 is the newest although it is inserted first.
 */
import { join } from 'node:path';
import Database from 'better-sqlite3-multiple-ciphers';
import type { Page } from 'puppeteer-core';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';
import { inDatabase, numberedItems, storeItems } from '../tests/evidence/stored-items.ts';
import { storeLogs } from '../tests/workstream/stored-logs.ts';

declare const qelApi: QelApi;

export const LARGE_CASE_TITLE = 'Seized computers';

const [FILES, CASES, PEOPLE, ENTRIES, LOGS] = [20_000, 5000, 2000, 3000, 100_000];

/** Fills a workspace with 5,000 cases, one of which has 20,000 files. Returns its id. */
export async function addLargeCase(page: Page, workspace: string): Promise<number> {
  const { caseId } = await page.evaluate(
    (title) => qelApi.caseCreate({ title, autoCaseNumber: true }),
    LARGE_CASE_TITLE,
  );
  // Each file holds just its own name, which keeps 20,000 of them small but different.
  storeItems(
    workspace,
    caseId,
    numberedItems(FILES).map((item) => ({ ...item, content: item.original_name })),
  );
  const now = Date.now();
  const minutesAgo = (minutes: number) => new Date(now - minutes * 60_000).toISOString();
  inDatabase(workspace, (db) => {
    const addRows = (table: string, count: number, row: (number: number) => object) => {
      // The first row names the columns for all, so every row of a table must have the same keys.
      // For title and status this gives VALUES (:title,:status), as arrays turn into text with
      // commas.
      const columns = Object.keys(row(0));
      const insert = db.prepare(
        `INSERT INTO ${table} (${columns}) VALUES (${columns.map((column) => `:${column}`)})`,
      );
      for (let number = 0; number < count; number += 1) insert.run(row(number));
    };
    const common = (number: number) => ({ case_id: caseId, created_at: minutesAgo(number) });
    // One fewer, as the large case is there already. They were last changed 10,000 minutes ago or
    // more, about a week, and so come after the large case in a list by time; every third one is
    // active.
    addRows('cases', CASES - 1, (number) => ({
      case_no: `OLD-${number}`,
      title: `Stolen bicycle ${number}`,
      status: number % 3 ? 'Closed' : 'Active',
      updated_at: minutesAgo(number + 10_000),
    }));
    addRows('case_people', PEOPLE, (number) => ({
      ...common(number),
      first_name: 'Ana',
      last_name: `Witness ${number}`,
      role: 'Witness',
    }));
    addRows('tasks', ENTRIES, (number) => ({
      ...common(number),
      title: `Ask neighbour ${number}`,
      status: 'Open',
      priority: 'High',
    }));
    addRows('findings', ENTRIES, (number) => ({
      ...common(number),
      title: `Door ${number} was open`,
      description: 'The lock shows no marks.',
      severity: 'High',
    }));
    addRows('comments', ENTRIES, (number) => ({
      ...common(number),
      author: 'ana',
      body: `The neighbour of door ${number} saw nobody.`,
    }));
  });
  // One entry every five minutes, which reaches back about 347 days.
  storeLogs(
    workspace,
    Array.from({ length: LOGS }, (_, number) => ({
      ts: minutesAgo(number * 5),
      category: number % 3 ? 'Workstream' : 'Evidence',
      case_id: caseId,
      message: `Task added: Ask neighbour ${number}`,
      meta_json: JSON.stringify({ title: 'Ask the neighbours', priority: 'High', number }),
    })),
  );
  const db = new Database(join(workspace, 'qel-data', 'qel.sqlite'));
  db.pragma('wal_checkpoint(TRUNCATE)'); // Or the application would do it, at its next write.
  db.close();
  return caseId;
}
