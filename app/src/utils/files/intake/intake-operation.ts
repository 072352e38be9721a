import { runAbortableFileOperation } from '../jobs/file-jobs.ts';
import type { FileOperation, FileOperationOptions, FileOperationType } from '../jobs/job-types.ts';

/** What every intake answers of its registration, beside its own members. */
export interface IntakeResult {
  readonly committed?: boolean;
  /** The registered items of a batch. */
  readonly added?: readonly unknown[];
  readonly registrationOutcomeUnknown?: boolean;
}

type IntakeType = Extract<FileOperationType, `${string}Intake`>;

/** What a batch has registered stands, even if nobody knows what became of its next file. */
export const hasConfirmedRegistration = ({
  committed,
  added,
  registrationOutcomeUnknown,
}: IntakeResult): boolean => committed === true && (added ? added.length > 0 : !registrationOutcomeUnknown);

/**
 * Runs an intake that can be cancelled. A cancel or time limit that comes after its registration changes nothing any
 * more: the result is reported, not the cancel.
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
