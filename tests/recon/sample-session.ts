/*
 * Fills a running app with a case and a session of five CSV logs, one for each category. The
 * events are numbered across all logs and dealt out in turn, and each log is written to disk,
 * offered through the file dialog, added and parsed before the next one is made.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';
import { newFolder, type RunningApp } from '../open-app.ts';

declare const qelApi: QelApi;

const LOGS = {
  access: ['Access granted', 'Access denied', 'Door forced', 'Door held open'],
  intrusion: ['Zone open', 'Glass break', 'Armed', 'Disarmed'],
  monitoring: ['Video loss', 'Recording started', 'Operator note'],
  motion: ['Motion start', 'Motion end'],
  pos: ['Till opened', 'Sale', 'Refund', 'Void'],
};
const PLACES = ['North gate', 'Dock door 2', 'Office, ground floor', 'Cam 3, loading dock', 'Store room'];
/**
 * The empty entries leave the cardholder out.
 */
const PEOPLE = ['Badge 40117 (L. Brandt)', 'Badge 40992 (unknown)', '', 'S. Haddad', ''];
const START = Date.UTC(2026, 2, 4, 18);

/** Makes a case with a reconstruction session of five logs, whose events share the given time evenly. */
export async function addSampleSession(
  { page, answerDialogs }: Pick<RunningApp, 'page' | 'answerDialogs'>,
  { title = 'Warehouse burglary', events = 200, durationMs = 3 * 86_400_000 } = {},
): Promise<{ caseId: number; sessionId: number }> {
  const folder = newFolder('logs');
  const session = await page.evaluate(async (name) => {
    const { caseId } = await qelApi.caseCreate({ title: name, autoCaseNumber: true });
    return { caseId, sessionId: (await qelApi.reconSessionCreate(caseId, { title: 'Night of 4 March' })).id };
  }, title);
  const categories = Object.entries(LOGS);
  // The place in the list is also the log's first event: with 200 events the third log gets 2, 7,
  // 12 and so on up to 197.
  for (const [place, [category, types]] of categories.entries()) {
    const lines = ['Event Time,Event Type,Description,Door,Cardholder'];
    // The sine moves an event by up to 9 places, so lines need not be in order of time: in the
    // first log, event 30 lands near place 39 and event 35 near 33. Early events can also fall
    // before START.
    const shareAt = (event: number) => (event + 9 * Math.sin(event * event)) / events; // Uneven, as in real life.
    for (let event = place; event < events; event += categories.length) {
      const time = new Date(START + shareAt(event) * durationMs).toISOString().slice(0, 19).replace('T', ' ');
      // Neighbouring lines are 5 events apart, so this moves on by 35, which goes through all
      // types in lists of 2, 3 or 4.
      const type = types[(event * 7) % types.length];
      const what = category === 'pos' ? `Receipt ${event}` : `Reader ${event % 48}`;
      // Quoted because some places contain a comma. Remainders 5 and 6 have no place and become
      // Hall B.
      const where = `"${PLACES[event % 7] ?? 'Hall B'}",${PEOPLE[event % 5]}`;
      lines.push(`${time},${type},${what},${where}`);
    }
    const log = join(folder, `${category}.csv`);
    writeFileSync(log, lines.join('\r\n'));
    answerDialogs([log]);
    await page.evaluate(
      async ({ sessionId }, kind) => {
        const added = await qelApi.reconSourceAdd(sessionId, kind);
        if (!('sourceId' in added)) throw new Error('The log was refused.');
        await qelApi.reconParseSource(sessionId, added.sourceId);
      },
      session,
      category,
    );
  }
  return session;
}
