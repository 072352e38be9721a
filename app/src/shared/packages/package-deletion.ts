import type { Outcome } from '../channels/outcome.ts';

export type PackageDeletion = Outcome<{
  /** The package was already gone, so only its record was deleted. */
  readonly artifactMissing: boolean;
  /** Something else was at the package's path, and was left there. A whole sentence. */
  readonly warning?: string;
  /** The record is deleted, but the package remains under a hidden name. Nothing removes it later. */
  readonly cleanupIncomplete?: true;
  readonly cleanupErrors?: readonly { readonly quarantinePath: string; readonly error: string }[];
}>;
