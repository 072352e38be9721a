import { isAbsolute, resolve } from 'node:path';
import { createIntegrityResult, type IntegrityFacts } from '../../../shared/custody/integrity-result.ts';
import { QelError } from '../../../shared/errors.ts';
import { type ExportOriginalCheck, evidenceCodeOf } from '../../../shared/outputs/original-check.ts';
import { isId } from '../../../shared/values/read.ts';
import type { ExportOriginalDescriptor, SelectionPolicy } from './capture-types.ts';

const LABEL = /^[a-z][a-z0-9_]{0,63}$/;
const CONTROL_CHARACTERS = /\p{Cc}/gu;
const MAX_NAME_LENGTH = 256;

const isArtifactId = (id: number | string): boolean =>
  typeof id === 'number' ? isId(id) : !!id.trim() && id.length <= 160 && !id.match(CONTROL_CHARACTERS);

/** The name comes from a file, and an odd one must not make a whole case impossible to export. */
export const toDisplayName = (name: string): string =>
  name.replace(CONTROL_CHARACTERS, ' ').slice(0, MAX_NAME_LENGTH);

/** Throws for a descriptor that doesn't identify its original. Returns a normalised copy. */
export function normalizeDescriptor(descriptor: ExportOriginalDescriptor): ExportOriginalDescriptor {
  const { artifactId, revisionId = null, caseId, role, ownership, sourcePath, displayName } = descriptor;
  const hasSafePath = sourcePath === null || (isAbsolute(sourcePath) && !sourcePath.includes('\0'));
  if (!isId(caseId) || !LABEL.test(role) || !LABEL.test(ownership) || !hasSafePath) {
    throw new TypeError('Export requires an identified, main-owned original file.');
  }
  if (!isArtifactId(artifactId) || (revisionId !== null && !isArtifactId(revisionId))) {
    throw new TypeError('A bounded export artifact identity is required.');
  }
  return {
    ...descriptor,
    sourcePath: sourcePath && resolve(sourcePath),
    displayName: displayName == null ? null : toDisplayName(displayName),
  };
}

/** The check of an original from the facts of one read of it. Reads no file. */
export function describeOriginalRead(
  descriptor: ExportOriginalDescriptor,
  facts: NonNullable<IntegrityFacts['read']>,
  operationId: string | null = null,
): ExportOriginalCheck {
  const original = normalizeDescriptor(descriptor);
  const { artifactId, caseId, revisionId = null, role, ownership, sourcePath, displayName = null } = original;
  const { baseline, read, comparison } = createIntegrityResult({
    operationId,
    identity: { caseId, itemId: artifactId, revisionId, role, sourceLocator: sourcePath, ownership },
    baseline: original.baseline,
    read: facts,
  });
  return Object.freeze({
    artifactId,
    caseId,
    revisionId,
    role,
    displayName,
    baselineHash: baseline.hash,
    baselineOrigin: baseline.origin,
    baselineStatus: baseline.status,
    observedHash: read.hash,
    observedSize: read.size,
    readOutcome: read.outcome,
    comparison,
    reasonCode: read.reasonCode,
    startedAt: read.startedAt,
    completedAt: read.completedAt,
  });
}

/** An original that wasn't read has the comparison `not_checked`, which no policy admits. */
const ADMITTED: Readonly<Record<SelectionPolicy, readonly ExportOriginalCheck['comparison'][]>> = {
  strict_match: ['match'],
  qualified_baseline_absent: ['match', 'baseline_absent'],
  review_copy: ['match', 'baseline_absent', 'mismatch'],
};

export const isAdmitted = (check: ExportOriginalCheck, policy: SelectionPolicy): boolean =>
  ADMITTED[policy].includes(check.comparison);

/** With the original's check, the refusal also says what is wrong with the file. */
export function policyRefusal(check?: ExportOriginalCheck): QelError {
  const refusal = 'The selected original does not meet this export policy.';
  return new QelError('EXPORT_ORIGINAL_POLICY_REFUSED', check ? `${refusal} ${faultOf(check)}` : refusal);
}

/** An original for which an output is refused, with a sentence that says what is wrong with it. */
export interface RefusedOriginal extends Pick<ExportOriginalCheck, 'artifactId' | 'role'> {
  readonly displayName?: string | null | undefined;
  readonly fault: string;
}

export const NO_VALID_HASH = 'It has no valid recorded hash.';
const MAX_LISTED = 50;

/** The end of a refusal's message, because the page shows nothing else: "EV-0003 Phone (photo): It does not match…" */
export function listRefused(refused: readonly RefusedOriginal[]): string {
  const lines = refused.slice(0, MAX_LISTED).map(({ artifactId, displayName, role, fault }) => {
    const name = [evidenceCodeOf(artifactId), displayName || artifactId].filter(Boolean).join(' ');
    return `${name}${role === 'primary' ? '' : ` (${role})`}: ${fault}`;
  });
  const more = refused.length - lines.length;
  return [...lines, ...(more > 0 ? [`And ${more} more.`] : [])].join(' ');
}

/** What is wrong with an original that no policy admits, as a sentence for the user. */
export function faultOf({
  readOutcome,
  comparison,
}: Pick<ExportOriginalCheck, 'readOutcome' | 'comparison'>): string {
  if (readOutcome === 'missing') return 'Its stored file is missing.';
  if (readOutcome !== 'read') return 'Its stored file could not be read.';
  return comparison === 'mismatch' ? 'It does not match its recorded hash.' : NO_VALID_HASH;
}
