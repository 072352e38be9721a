/** A refusal that the user can act on. */
export interface Refusal {
  readonly ok: false;
  /** A whole sentence for the user. */
  readonly error: string;
}

export type Outcome<Success = unknown> = ({ readonly ok: true } & Success) | Refusal;
