import { QelError } from '../../shared/errors.ts';

interface WorkspaceErrorDetail {
  readonly workspacePath?: string;
  /** The system's own code, in upper case. */
  readonly causeCode?: string;
  readonly cause?: unknown;
}

/** Why the shared workspace can't be used, in a message for the operator who sees nothing else of the application. */
export const workspaceError = (
  code: string,
  message: string,
  { workspacePath, causeCode, cause }: WorkspaceErrorDetail = {},
): QelError =>
  new QelError(code, message, {
    name: 'QelWorkspaceError',
    workspacePath: workspacePath ?? null,
    causeCode: causeCode || null,
    cause,
  });
