import { isAbsolute, parse, resolve } from 'node:path';
import { QelError } from '../../shared/errors.ts';
import { normalizeSha256 } from '../../shared/values/hash.ts';
import {
  type FileIdentityRecord,
  type IntegrityStagingOperation,
  isInside,
  isSamePath,
  type PublicationContext,
} from '../../utils/files/index.ts';
import type { DestinationApproval } from './export-destination-policy.ts';
import type { ExportChecks } from './export-guard.ts';

export type OutputSource =
  /** A file that the caller wrote into its staging folder; it is copied. */
  | { readonly privatePath: string }
  /** A managed original; it is copied from where it is stored. */
  | { readonly originalPath: string }
  /** A file built beside the destination, with the identity taken before its last hash; it is renamed. */
  | { readonly builtPath: string; readonly builtIdentity: FileIdentityRecord };

/** A verified output, as audit rows store it. */
export interface OutputRecord {
  readonly path: string;
  readonly sha256: string;
  readonly sizeBytes: number;
  readonly outputId: string;
  readonly operationId: string;
  readonly startedAt: string;
  readonly completedAt: string;
  readonly includedScope: readonly string[];
  readonly qualifications: readonly string[];
}

export interface AuditReceipt {
  /** `<kind>:<id>`, such as `audit:12`. */
  readonly receiptId: string;
}

export interface PublicationRequest extends ExportChecks {
  /** Receives the journal. The caller owns it, and disposes of it afterwards. */
  readonly operation: IntegrityStagingOperation;
  readonly output: OutputSource & {
    readonly id: string;
    readonly sha256: string;
    readonly sizeBytes: number;
    readonly finalPath: string;
  };
  readonly destinationApproval: DestinationApproval;
  readonly context: PublicationContext;
  readonly includedScope: readonly string[];
  readonly qualifications: readonly string[];
  /** Writes the audit row in one synchronous transaction. Called only after the saved bytes have matched. */
  readonly audit: (record: OutputRecord) => AuditReceipt;
}

const MAX_LABELS = 128;

export const invalidPublication = (): QelError =>
  new QelError(
    'QEL_EXPORT_PUBLICATION_INVALID',
    'Export publication requires a verified private output and its main-owned approval.',
  );

export const isIdentifier = (value: unknown): boolean =>
  typeof value === 'string' && /^[A-Za-z0-9][\w.:-]{0,159}$/.test(value);

export const areLabels = (labels: readonly string[]): boolean =>
  labels.length <= MAX_LABELS && new Set(labels).size === labels.length && labels.every(isIdentifier);

export const sourcePathOf = (source: OutputSource): string => resolve(givenSourcePaths(source)[0] ?? '');

const givenSourcePaths = (source: OutputSource): string[] => [
  ...('privatePath' in source ? [source.privatePath] : []),
  ...('originalPath' in source ? [source.originalPath] : []),
  ...('builtPath' in source ? [source.builtPath] : []),
];

/** Throws for a request that can't be published safely. Returns it with its hash and final path normalised. */
export function acceptPublicationRequest(request: PublicationRequest): PublicationRequest {
  const { output, context, includedScope, qualifications } = request;
  const sha256 = normalizeSha256(output.sha256);
  const isValid =
    sha256 &&
    Number.isSafeInteger(output.sizeBytes) &&
    output.sizeBytes >= 0 &&
    [output.id, context.kind].every(isIdentifier) &&
    [includedScope, qualifications].every(areLabels) &&
    isSourceInPlace(request) &&
    isApproved(request);
  if (!isValid) throw invalidPublication();
  return { ...request, output: { ...output, sha256, finalPath: resolve(output.finalPath) } };
}

function isSourceInPlace({ operation, output }: PublicationRequest): boolean {
  const [source, ...others] = givenSourcePaths(output);
  const { finalPath } = output;
  if (!source || others.length || isSamePath(source, finalPath)) return false;
  if (![source, finalPath].every((path) => isAbsolute(path) && !path.includes('\0'))) return false;
  const isStaged = isInside(operation.directory, source);
  if ('privatePath' in output) return isStaged;
  if ('originalPath' in output) return true;
  return !isStaged && !!output.builtIdentity.stamp && isSamePath(parse(source).root, parse(finalPath).root);
}

function isApproved({ output, destinationApproval }: PublicationRequest): boolean {
  const { identity, allowHardLinks } = destinationApproval.identity;
  return (
    isSamePath(identity.targetPath, output.finalPath) &&
    !allowHardLinks &&
    (!identity.exists || destinationApproval.replaceExisting)
  );
}
