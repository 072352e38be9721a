import type { Refusal } from '../../shared/channels/outcome.ts';
import { codeOf, QelError } from '../../shared/errors.ts';

/** Throw it to end a sign-in request with a sentence for the user. */
export const refusal = (sentence: string): QelError => new QelError('AUTH_REFUSED', sentence);

export const isRefusal = (error: unknown): boolean => codeOf(error) === 'AUTH_REFUSED';

export const refused = (error: string): Refusal => ({ ok: false, error });
