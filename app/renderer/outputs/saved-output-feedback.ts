/** The members of a saved output's answer that say how far it can be trusted. */
export interface SavedState {
  readonly ok: boolean;
  readonly reason?: string | null;
  readonly partial?: boolean;
  readonly cleanupIncomplete?: boolean;
  readonly warning?: string;
}

export interface OutputFeedback {
  readonly tone: 'success' | 'warning' | 'error';
  readonly message: string;
}

/** `unverified` and `incomplete` are shown when the host's answer has no warning of its own. */
interface Wording {
  readonly saved: string;
  readonly unverified: string;
  readonly incomplete: string;
}

/** Whether an export's answer reports a file at its destination. That outranks `ok`, `canceled` and `error`. */
export const isSavedOutput = <Answer extends object>(
  answer: Answer | null | undefined,
): answer is Extract<Answer, { readonly artifactCreated: true }> =>
  !!answer && 'artifactCreated' in answer && answer.artifactCreated === true;

/** An unverified file is an error, any other incomplete one a warning; only a complete one is a success. */
export function savedOutputFeedback(answer: SavedState, wording: Wording): OutputFeedback {
  if (answer.reason === 'output_unverified')
    return { tone: 'error', message: answer.warning || wording.unverified };
  if (answer.ok && !answer.partial && !answer.cleanupIncomplete)
    return { tone: 'success', message: wording.saved };
  return { tone: 'warning', message: answer.warning || wording.incomplete };
}
