import { QelError } from '../../shared/errors.ts';

export const canceled = (message: string): QelError => new QelError('FILE_JOB_CANCELED', message);

/** The signal's reason, or a cancel error with this message if `abort()` was called without one. */
export const abortReason = (signal: AbortSignal, message: string): Error =>
  signal.reason instanceof Error && signal.reason.name !== 'AbortError' ? signal.reason : canceled(message);

export function throwIfAborted(signal: AbortSignal | undefined, message: string): void {
  if (signal?.aborted) throw abortReason(signal, message);
}
