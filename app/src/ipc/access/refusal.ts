import type { Refusal } from '../../shared/channels/outcome.ts';
import { codeOf, QelError } from '../../shared/errors.ts';

/** Ends a sign-in request with a sentence for the user; whatever it was about to change stays as it is. */
export const refusal = (sentence: string): QelError => new QelError('AUTH_REFUSED', sentence);

export const isRefusal = (error: unknown): boolean => codeOf(error) === 'AUTH_REFUSED';

export const refused = (error: string): Refusal => ({ ok: false, error });
