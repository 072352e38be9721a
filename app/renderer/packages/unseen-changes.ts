import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import { countOf } from '../../src/shared/text.ts';
import type { LogRow } from '../../src/shared/workstream/audit-timeline.ts';
import type { PageContext } from '../page/context.ts';
import { ask } from '../page/dialogs.ts';
import { getLogDisplayMessage } from '../workstream/log-message.ts';

/** Categories of audit rows that change nothing in a package, or that stand beside a row of the change itself. */
const BESIDES = new Set(['Access', 'Export', 'Intake', 'Trace']);
const MOST_READ = 1000;
const MOST_LISTED = 10;

/** One line for equal changes, with their number. */
function linesOf(changes: readonly LogRow[], wordsOf: (message: string) => string): readonly string[] {
  const counts = new Map<string, number>();
  for (const change of changes) {
    const line = `${change.actor || 'System'}: ${wordsOf(getLogDisplayMessage(change))}`;
    counts.set(line, (counts.get(line) ?? 0) + 1);
  }
  return [...counts].map(([line, count]) => (count > 1 ? `${line} (${count} times)` : line));
}

/**
 * Whoever signs a report has to know what it says. So this asks about everything that others have changed in the case since
 * `shown` was loaded. Returns false if the user wants to look at it first.
 */
export async function acceptUnseenChanges(api: PageContext['api'], shown: CaseBundle): Promise<boolean> {
  const wanted = { sinceLogId: shown.newestLogId, limit: MOST_READ };
  const answer = await api.caseGetOthersChanges(shown.case.id, wanted);
  const changes = answer.changes.filter(({ category }) => !BESIDES.has(category));
  if (!changes.length) return true;
  const each = linesOf(changes, (message) => message);
  // "File added" instead of one line for each of its files.
  const lines = each.length > MOST_LISTED ? linesOf(changes, (message) => message.replace(/:.*/s, '')) : each;
  const others = lines.length - MOST_LISTED;
  const body = [
    ...lines.slice(0, MOST_LISTED),
    others > 0 && `and ${countOf(others, 'other change')}`,
    answer.changes.length === MOST_READ && 'Only the newest changes are listed.',
  ];
  const dialog = {
    title: 'The case has changed since you saw it',
    body: body.filter(Boolean).join('\n'),
    tone: 'warning',
    confirmLabel: 'Export as it is now',
    cancelLabel: 'Look at it first',
  } as const;
  return (await ask(dialog, () => true)) ?? false;
}
