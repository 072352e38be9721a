import { runAbortableFileOperation } from '../jobs/file-jobs.ts';
import type { FileOperation, FileOperationOptions, FileOperationType } from '../jobs/job-types.ts';

/** The members of an intake's result that say what was registered. */
export interface IntakeResult {
  readonly committed?: boolean;
  /** The registered items of a batch. */
  readonly added?: readonly unknown[];
  readonly registrationOutcomeUnknown?: boolean;
}

type IntakeType = Extract<FileOperationType, `${string}Intake`>;

/** Whether anything was certainly registered. A batch's earlier files count even if its last outcome is unknown. */
export const hasConfirmedRegistration = ({
  committed,
  added,
  registrationOutcomeUnknown,
}: IntakeResult): boolean => committed === true && (added ? added.length > 0 : !registrationOutcomeUnknown);

/**
 * Runs an intake that can be canceled. If a cancel or time-out comes after a registration, the result is returned
 * instead of the cancel.
 */
export async function runIntakeOperation<Result extends IntakeResult>(
  type: IntakeType,
  intake: (operation: FileOperation) => Promise<Result>,
  options: FileOperationOptions = {},
): Promise<Result & { readonly jobId?: string }> {
  const registered: Result[] = [];
  try {
    return await runAbortableFileOperation(
      type,
      async (operation) => {
        operation.signal.throwIfAborted();
        operation.reportProgress({ kind: 'progress', progress: null });
        const result = await intake(operation);
        if (hasConfirmedRegistration(result)) registered.push(result);
        return result;
      },
      options,
    );
  } catch (error) {
    const [result] = registered;
    if (result) return result;
    throw error;
  }
}
