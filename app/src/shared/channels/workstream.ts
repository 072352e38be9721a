/*
 * Defines the channels for a case's tasks, findings and comments, and for the audit timeline and
 * system logs. Each entry joins a channel name and a role to a function that builds the payload
 * and to the type of the answer. Calls about one case put `caseId` in the payload, and changes to
 * an existing record add that record's own id. Log queries travel under a single `opts` key
 * instead, so new query options don't alter the argument list.
 */
import type { AddedRecord, DeletedRecord, UpdatedRecord } from '../cases/case-changes.ts';
import type {
  AuditTimelineFilter,
  AuditTimelinePage,
  AuditTimelineRange,
  AuditTimelineSnapshot,
  AuditTimelineWindow,
} from '../workstream/audit-timeline.ts';
import type {
  CommentRow,
  FindingDetails,
  FindingPatch,
  FindingRow,
  NewComment,
  OverdueTaskRow,
  TaskDetails,
  TaskPatch,
  TaskRow,
} from '../workstream/case-work.ts';
import type { SystemLogExport, SystemLogFilters, SystemLogRow } from '../workstream/system-log.ts';
import { ofCase } from './common-payloads.ts';
import { answers, channel, ifGiven, nothing } from './define.ts';

/**
 * Every member is optional, so a caller can ask for the timeline with the case id alone.
 */
interface AuditTimelineQuery {
  readonly page?: number;
  readonly range?: AuditTimelineRange;
  readonly filter?: AuditTimelineFilter;
  /**
   * Accepts null as well as being left out, so a caller can pass on a window that it holds as
   * null.
   */
  readonly window?: AuditTimelineWindow | null;
  /** From an earlier answer, so that later pages show the same state. */
  readonly snapshot?: AuditTimelineSnapshot;
}

/**
 * The unfiltered listing takes only these members; ids and filters belong to the extended query
 * below.
 */
interface SystemLogQuery {
  readonly startIso?: string;
  readonly endIso?: string;
  readonly limit?: number;
}

interface FilteredSystemLogQuery extends SystemLogQuery {
  readonly ids?: readonly number[];
  /**
   * Partial, so a caller names only the filters that it sets.
   */
  readonly filters?: Partial<SystemLogFilters>;
  readonly allHistory?: boolean;
}

/**
 * The default replaces undefined only: `filteredLogs()` gives `{ opts: {} }`, but an explicit null
 * would go through as null. The filtered list and the filtered export share it, so the same
 * options give both the same payload.
 */
const filteredLogs = (opts: FilteredSystemLogQuery = {}) => ({ opts });

/**
 * Answer descriptions take their type from the type argument and no value, so one constant can
 * serve several channels. Changing one of these types changes the answer for each channel that
 * uses it.
 */
const answersAdded = answers<AddedRecord>();
const answersUpdated = answers<UpdatedRecord>();
const answersDeleted = answers<DeletedRecord>();
const answersLogRows = answers<readonly SystemLogRow[]>();
const answersLogExport = answers<SystemLogExport>();

/**
 * The role depends on the kind of record: changes to tasks and comments name 'officer', changes to
 * findings name 'investigator'. System logs are listed by 'officer' but exported by
 * 'investigator'. The unfiltered export takes an object that already has `opts` in it, whereas the
 * filtered one takes the options themselves and wraps them.
 */
export const workstreamChannels = {
  tasksAdd: channel(
    'tasks:add',
    'officer',
    (caseId: number, payload: TaskDetails) => ({ caseId, payload }),
    answersAdded,
  ),
  tasksUpdate: channel(
    'tasks:update',
    'officer',
    (caseId: number, taskId: number, patch: TaskPatch) => ({ caseId, taskId, patch }),
    answersUpdated,
  ),
  tasksList: channel('tasks:list', 'viewer', ofCase, answers<readonly TaskRow[]>()),
  tasksOverdue: channel(
    'tasks:overdue',
    'viewer',
    (limit?: number) => ({ limit }),
    answers<readonly OverdueTaskRow[]>(),
  ),
  tasksOverdueCount: channel('tasks:overdueCount', 'viewer', nothing, answers<number>()),
  tasksDelete: channel(
    'tasks:delete',
    'officer',
    (caseId: number, taskId: number, expected?: object) => ({ caseId, taskId, expected }),
    answersDeleted,
  ),

  findingsAdd: channel(
    'findings:add',
    'investigator',
    (caseId: number, payload: FindingDetails) => ({ caseId, payload }),
    answersAdded,
  ),
  findingsUpdate: channel(
    'findings:update',
    'investigator',
    (caseId: number, findingId: number, patch: FindingPatch) => ({ caseId, findingId, patch }),
    answersUpdated,
  ),
  findingsList: channel('findings:list', 'viewer', ofCase, answers<readonly FindingRow[]>()),
  findingsDelete: channel(
    'findings:delete',
    'investigator',
    (caseId: number, findingId: number, expected?: object) => ({ caseId, findingId, expected }),
    answersDeleted,
  ),

  commentsAdd: channel(
    'comments:add',
    'officer',
    (caseId: number, payload: NewComment) => ({ caseId, payload }),
    answersAdded,
  ),
  commentsList: channel('comments:list', 'viewer', ofCase, answers<readonly CommentRow[]>()),
  commentsDelete: channel(
    'comments:delete',
    'officer',
    (caseId: number, commentId: number, expected?: object) => ({ caseId, commentId, expected }),
    answersDeleted,
  ),

  logsListCase: channel(
    'logs:listCase',
    'viewer',
    (caseId: number, opts: AuditTimelineQuery = {}) => ({ caseId, opts }),
    answers<AuditTimelinePage>(),
  ),
  logsListSystem: channel(
    'logs:listSystem',
    'officer',
    (opts: SystemLogQuery = {}) => ({ opts }),
    answersLogRows,
  ),
  logsListSystemFiltered: channel('logs:listSystemFiltered', 'officer', filteredLogs, answersLogRows),
  logsExportSystem: channel(
    'logs:exportSystem',
    'investigator',
    ifGiven<{ readonly opts?: FilteredSystemLogQuery }>,
    answersLogExport,
  ),
  logsExportSystemFiltered: channel(
    'logs:exportSystemFiltered',
    'investigator',
    filteredLogs,
    answersLogExport,
  ),
} as const;
