/** An error that callers tell apart by its code. Its message is a whole sentence for whoever reads it. */
export class QelError extends Error {
  readonly code: string;

  /** Every field but `cause` becomes a property of the error. */
  constructor(
    code: string,
    message: string,
    { cause, ...fields }: { readonly cause?: unknown; readonly [field: string]: unknown } = {},
  ) {
    super(message, cause === undefined ? undefined : { cause });
    Object.assign(this, fields);
    this.code = code;
  }
}

/** The string code of an error, whoever made it, or '' for one without. */
export function codeOf(error: unknown): string {
  const code = typeof error === 'object' && error !== null && 'code' in error ? error.code : undefined;
  return typeof code === 'string' ? code : '';
}

/** The error's message, or the text of any other thrown value. */
export const messageOf = (error: unknown): string =>
  error instanceof Error ? error.message : String(error ?? '');

export const caseNotFound = (): QelError => new QelError('QEL_CASE_NOT_FOUND', 'Case not found');
