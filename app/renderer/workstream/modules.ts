import type { PageModule } from '../page/context.ts';
import { qelCommentThreadUi } from './comment-thread.ts';
import { qelWorkstreamComposeUi } from './compose.ts';
import { qelFindingsListUi } from './findings-list.ts';
import { qelOverdueTasksUi } from './overdue-tasks-ui.ts';
import { qelRepliesUi } from './replies.ts';
import { qelSystemLogsUi } from './system-logs/system-logs-view.ts';
import { qelTaskListUi } from './task-list.ts';
import { qelTimelineUi } from './timeline/timeline-view.ts';
import { qelWorkstreamChanges } from './workstream-changes.ts';
import { qelWorkstreamIntakeUi } from './workstream-intake-ui.ts';
import { qelWorkstreamMainUi } from './workstream-main-ui.ts';
import { qelWorkstreamPanelUi } from './workstream-panel.ts';

/** Findings, tasks and comments, wherever the page shows them; the Audit Timeline and the System Logs. */
export const workstreamModules: readonly PageModule[] = [
  qelWorkstreamChanges,
  qelWorkstreamMainUi,
  qelWorkstreamIntakeUi,
  qelWorkstreamPanelUi,
  qelWorkstreamComposeUi,
  qelFindingsListUi,
  qelTaskListUi,
  qelCommentThreadUi,
  qelRepliesUi,
  qelOverdueTasksUi,
  qelTimelineUi,
  qelSystemLogsUi,
];
