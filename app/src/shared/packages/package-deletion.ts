import type { Outcome } from '../channels/outcome.ts';

export type PackageDeletion = Outcome<{
  /** The package was already gone, so only its record was deleted. */
  readonly artifactMissing: boolean;
  /** The record is deleted, but the package remains under a hidden name. Nothing removes it later. */
  readonly cleanupIncomplete?: true;
  readonly cleanupErrors?: readonly { readonly quarantinePath: string; readonly error: string }[];
}>;
