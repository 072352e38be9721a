/*
 * Gathers the workspace and the actions of the Statements pane as page modules.
 */
import type { PageModule } from '../page/context.ts';
import { qelStatementActions } from './statement-actions.ts';
import { qelStatementWorkspaceUi } from './statement-workspace.ts';

export const statementModules: readonly PageModule[] = [qelStatementWorkspaceUi, qelStatementActions];
