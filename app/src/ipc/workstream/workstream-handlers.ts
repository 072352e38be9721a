/*
 * Answers the channels for tasks, findings, comments and a case's log. Adding, updating and
 * deleting go through shared record handlers that are given the workstream refresh hints; lists
 * and counts query the database directly. `ensureDb` is called per request, so no handler here
 * holds on to a database.
 */
import { workstreamChannels } from '../../shared/channels/workstream.ts';
import { REFRESH_HINTS } from '../../shared/refresh-hints.ts';
import { readId, readText } from '../../shared/values/read.ts';
import { recordHandlers } from '../cases/record-handlers.ts';
import type { IpcHandlerContext } from '../handler-context.ts';

/**
 * Upper bound for one overdue list, whatever limit is sent.
 */
const MOST_OVERDUE = 250;

/** The tasks, findings and comments of a case, and its audit timeline. */
export function registerWorkstreamHandlers({
  attach,
  caseDb,
}: Pick<IpcHandlerContext, 'attach' | 'caseDb'>): void {
  const task = recordHandlers(caseDb, 'task', REFRESH_HINTS.workstream);
  const finding = recordHandlers(caseDb, 'finding', REFRESH_HINTS.workstream);
  const comment = recordHandlers(caseDb, 'comment', REFRESH_HINTS.workstream);

  attach(workstreamChannels, {
    'tasks:add': task.add((db) => db.addTask),
    'tasks:update': task.update((db) => db.updateTask),
    'tasks:delete': task.delete((db) => db.deleteTask),
    'tasks:list': ({ caseId }) => caseDb.ensureDb().listTasks(readId(caseId)),
    'tasks:overdue': ({ limit }) => {
      // Text that is no number gives NaN, and NaN and 0 both fall back to 25; "12.9" becomes 12.
      const wanted = Math.trunc(Number(readText(limit))) || 25;
      // -3 is raised to 1, and 1000 is cut to 250.
      return caseDb.ensureDb().listOverdueTasks(Math.min(Math.max(wanted, 1), MOST_OVERDUE));
    },
    'tasks:overdueCount': () => caseDb.ensureDb().countOverdueTasks(),

    'findings:add': finding.add((db) => db.addFinding),
    'findings:update': finding.update((db) => db.updateFinding),
    'findings:delete': finding.delete((db) => db.deleteFinding),
    'findings:list': ({ caseId }) => caseDb.ensureDb().listFindings(readId(caseId)),

    'comments:add': comment.add((db) => db.addComment),
    'comments:delete': comment.delete((db) => db.deleteComment),
    'comments:list': ({ caseId }) => caseDb.ensureDb().listComments(readId(caseId)),

    'logs:listCase': ({ caseId, opts }) => caseDb.ensureDb().listLogsForCase(readId(caseId), opts),
  });
}
