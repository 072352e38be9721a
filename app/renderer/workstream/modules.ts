import type { PageModule } from '../page/context.ts';
import { qelCommentThreadUi } from './comment-thread.ts';
import { qelWorkstreamComposeUi } from './compose.ts';
import { qelFindingsListUi } from './findings-list.ts';
import { qelOverdueTasksUi } from './overdue-tasks-ui.ts';
import { qelRepliesUi } from './replies.ts';
import { qelTaskListUi } from './task-list.ts';
import { qelWorkstreamChanges } from './workstream-changes.ts';
import { qelWorkstreamIntakeUi } from './workstream-intake-ui.ts';
import { qelWorkstreamMainUi } from './workstream-main-ui.ts';
import { qelWorkstreamPanelUi } from './workstream-panel.ts';

/** Findings, tasks and comments: in their view, beside the case, and in the top bar. */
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
];
