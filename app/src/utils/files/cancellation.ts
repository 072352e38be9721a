import { QelError } from '../../shared/errors.ts';

export const canceled = (message: string): QelError => new QelError('FILE_JOB_CANCELED', message);

/** Why a signal was aborted: the reason given, or this sentence for an `abort()` without one. */
export const abortReason = (signal: AbortSignal, message: string): Error =>
  signal.reason instanceof Error && signal.reason.name !== 'AbortError' ? signal.reason : canceled(message);

export function throwIfAborted(signal: AbortSignal | undefined, message: string): void {
  if (signal?.aborted) throw abortReason(signal, message);
}
