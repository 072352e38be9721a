/**
 * Checks every original of one export package. An original that the package holds is checked by the copy that puts it
 * there (`acceptCopy`), so it is read once. All others are hashed where they are stored.
 */

import { basename, resolve } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { createIntegrityResult } from '../../../shared/custody/integrity-result.ts';
import { QelError } from '../../../shared/errors.ts';
import { exportCapacityError, MAX_EXPORT_ORIGINALS } from '../../../shared/outputs/export-capacity.ts';
import type { ArtifactId, ExportOriginalCheck } from '../../../shared/outputs/original-check.ts';
import { normalizeSha256 } from '../../../shared/values/hash.ts';
import { checkEachInChunks } from '../../../utils/bounded-work.ts';
import {
  type CopiedFile,
  type FileIdentityRecord,
  inspectFileIdentity,
  markFailure,
  targetPathKey,
} from '../../../utils/files/index.ts';
import { isByteCount } from '../entries/expected-entries.ts';
import type { ExportChecks } from '../export-guard.ts';
import type { ExportOriginalDescriptor, OriginalSnapshot } from './capture-types.ts';
import { captureExportOriginals } from './export-original-snapshots.ts';
import {
  describeOriginalRead,
  faultOf,
  isAdmitted,
  listRefused,
  NO_VALID_HASH,
  type RefusedOriginal,
} from './original-checks.ts';
import {
  createPackageCapture,
  type PackageCapture,
  type PayloadOriginal,
  packageOriginalsChanged,
  snapshotOf,
} from './package-capture.ts';
import { inspectSource } from './read-original.ts';
import type { InventoryEntry, ReportOriginalInventory } from './report-original-inventory.ts';
import { reportPreviewCopy } from './report-original-previews.ts';

export interface PackageOriginalsRequest extends ExportChecks {
  readonly caseId: number;
  readonly caseNo?: string;
  /** The originals of the case's items and parties. */
  readonly inventory: ReportOriginalInventory;
  readonly retainedDescriptors?: readonly ExportOriginalDescriptor[];
  /** The files that the package will copy into its payload. */
  readonly payloadSources?: readonly string[];
  /** The items whose custody report the package holds; their originals need a baseline. */
  readonly strictEvidenceIds?: readonly number[];
  readonly estimatedOutputBytes: number | ((inPlace: readonly ExportOriginalDescriptor[]) => number);
  /** Runs before anything is read. Throws to refuse a package that is too large or doesn't fit its destination. */
  readonly admit: (facts: PackageFacts) => unknown;
  readonly operationId?: string | undefined;
}

export interface PackageFacts {
  readonly entryCount: number;
  readonly payloadBytes: number;
}

export type PackageOriginalEntry = Pick<
  ExportOriginalDescriptor,
  'artifactId' | 'caseId' | 'revisionId' | 'role'
> &
  Pick<InventoryEntry, 'classification' | 'displayName' | 'originalName' | 'baseline' | 'evidenceId'>;

export interface PayloadCopy {
  readonly destPath: string;
  readonly startedAt: string;
  readonly completedAt: string;
}

export interface PackageOriginals {
  readonly inventory: ReportOriginalInventory;
  /** The inventory's entries, then the retained originals. */
  readonly entries: readonly PackageOriginalEntry[];
  /** The originals without a baseline, which the user must acknowledge. */
  readonly qualifications: readonly { readonly artifactId: ArtifactId; readonly reason: 'baseline_absent' }[];
  /** The caller must dispose of it on every path. */
  readonly captures: PackageCapture;
  /** Where to read an original from: its payload copy once that exists, else its managed file. */
  sourceFor(path: string): string;
  hasSource(path: string): boolean;
  /** Compares a copy with its original's baseline. Returns null if `source` is no payload source. */
  acceptCopy(
    source: string,
    copied: Pick<CopiedFile, 'hash' | 'sizeBytes'>,
    copy: PayloadCopy,
  ): ExportOriginalCheck | null;
  /** For a copy that failed because its source could not be read: throws a refusal that names the original. */
  refuseUnread(source: string, error: Error): void;
  /**
   * For the failure of a package. If a copy was refused, checks the originals that were not copied yet, too, and throws
   * one refusal that names them all. Otherwise throws the error again.
   */
  completeRefusal(error: unknown): Promise<never>;
  /** Throws for a payload original that has not been copied yet. */
  snapshotFor(path: string): OriginalSnapshot & { readonly privatePath: string };
  assertCurrent(): void;
}

const keyOf = (path: string): string => targetPathKey(resolve(path));

/** By the time a package is refused, its user may be in another case: the refusal names the package's own. */
function createRefusals(caseNo = '') {
  const packageRefusal = (refused: readonly RefusedOriginal[]) =>
    new QelError(
      'PACKAGE_ORIGINAL_REFUSED',
      `The package requires readable originals that match their recorded baselines, or genuinely absent legacy baselines. ${caseNo && `${caseNo}: `}${listRefused(refused)}`,
    );

  /** Refuses all originals in which the check finds a fault, in one message. */
  function refuseFaulty<Original extends Omit<RefusedOriginal, 'fault'>>(
    originals: readonly Original[],
    findFault: (original: Original) => string | null,
  ): void {
    const refused = originals.flatMap((original) => {
      const fault = findFault(original);
      return fault ? { ...original, fault } : [];
    });
    if (refused.length) throw packageRefusal(refused);
  }
  return { packageRefusal, refuseFaulty };
}

export async function capturePackageOriginals(request: PackageOriginalsRequest): Promise<PackageOriginals> {
  const { caseId, inventory, retainedDescriptors = [], estimatedOutputBytes } = request;
  const descriptors = [...inventory.descriptors, ...structuredClone(retainedDescriptors)];
  const entries = listEntries(inventory, retainedDescriptors, caseId);
  const rules = createAdmissionRules(entries, request.strictEvidenceIds);
  const { packageRefusal, refuseFaulty } = createRefusals(request.caseNo);
  refuseFaulty(descriptors, rules.faultOfBaseline);
  const qualifications = descriptors
    .filter((original) => baselineStatus(original) === 'absent')
    .map(({ artifactId }) => ({ artifactId, reason: 'baseline_absent' as const }));

  await nextTurn(); // Both halves take long in a large case.
  const { payloads, inPlace, refused, payloadBytes } = await splitOriginals(
    descriptors,
    request.payloadSources,
  );
  if (refused.length) throw packageRefusal(refused);
  await request.admit({ entryCount: entries.length, payloadBytes });
  const estimate =
    typeof estimatedOutputBytes === 'number' ? estimatedOutputBytes : estimatedOutputBytes(inPlace);
  if (!isByteCount(estimate)) throw new TypeError('The package staging estimate is invalid.');

  const checks = {
    captureFailurePolicy: 'inventory_source_failures',
    signal: request.signal,
    operationId: request.operationId,
    revalidate: request.revalidate,
    assertCurrent: inventory.assertCurrent,
  } as const;
  const capture = await captureExportOriginals({
    ...checks,
    descriptors: inPlace,
    privateCopy: reportPreviewCopy('qualified_package'),
    estimatedOutputBytes: estimate,
  });
  try {
    refuseFaulty(capture.results, rules.faultOfCheck);
  } catch (error) {
    const { cleanupIncomplete } = await capture.dispose();
    throw markFailure(error, cleanupIncomplete ? { cleanupIncomplete } : {});
  }

  const copied = new Map<ArtifactId, PayloadOriginal>();
  const refusedCopies = new Map<ArtifactId, RefusedOriginal>();
  const captures = createPackageCapture(capture, descriptors, copied);
  const inPlaceChecks = new Map(capture.results.map((check) => [check.artifactId, check]));
  const bySource = new Map(
    descriptors.flatMap(({ artifactId, sourcePath }) =>
      sourcePath ? [[keyOf(sourcePath), { artifactId, sourcePath }] as const] : [],
    ),
  );

  const assertInventory = oncePerStretch(inventory.assertCurrent);

  function findOriginal(path: string) {
    assertInventory();
    const original = bySource.get(keyOf(path));
    if (!original) throw packageOriginalsChanged();
    const payload = copied.get(original.artifactId);
    return {
      check: payload?.check ?? inPlaceChecks.get(original.artifactId),
      readPath: payload?.copy.identity.targetPath ?? original.sourcePath,
    };
  }

  /** A later copy of the same source must equal the first, which matters for an original without a baseline. */
  function checkCopy(original: ExportOriginalDescriptor, read: CopyRead): ExportOriginalCheck {
    const earlier = copied.get(original.artifactId)?.check;
    const check = describeCopy(original, read, capture.operation.id);
    const isSame =
      check?.observedHash === earlier?.observedHash && check?.observedSize === earlier?.observedSize;
    const hasChanged = !check || (earlier && !isSame);
    const fault = hasChanged ? 'It changed during the export.' : rules.faultOfCheck(check);
    if (!fault && check) return earlier ?? check;
    const refused = { ...original, fault: fault ?? '' };
    refusedCopies.set(original.artifactId, refused);
    throw packageRefusal([refused]);
  }

  return Object.freeze({
    inventory,
    entries,
    qualifications,
    captures,
    hasSource: (path) => bySource.has(keyOf(path)),
    sourceFor: (path) => findOriginal(path).readPath,
    snapshotFor(path) {
      const { check, readPath } = findOriginal(path);
      if (!check) throw packageOriginalsChanged();
      return snapshotOf(check, readPath);
    },
    acceptCopy(source, { hash, sizeBytes }, { destPath, startedAt, completedAt }) {
      const originals = payloads.get(keyOf(source));
      if (!originals) return null;
      assertInventory();
      const checks = originals.map((one) =>
        checkCopy(one, { hash, size: sizeBytes, startedAt, completedAt }),
      );
      let copy: FileIdentityRecord | undefined;
      for (const check of checks.filter(({ artifactId }) => !copied.has(artifactId))) {
        copy ??= inspectFileIdentity(resolve(destPath));
        copied.set(check.artifactId, { check, copy });
      }
      return checks[0] ?? null;
    },
    refuseUnread(source, error) {
      const fault = `${faultOf({ readOutcome: 'unreadable', comparison: 'not_checked' })} ${error.message}`;
      const refused = (payloads.get(keyOf(source)) ?? []).map((original) => ({ ...original, fault }));
      for (const one of refused) refusedCopies.set(one.artifactId, one);
      if (refused.length) throw packageRefusal(refused);
    },
    async completeRefusal(error) {
      if (!refusedCopies.size) throw error;
      const rest = await captureExportOriginals({
        ...checks,
        descriptors: [...payloads.values()]
          .flat()
          .filter(({ artifactId }) => !copied.has(artifactId) && !refusedCopies.has(artifactId)),
        privateCopy: () => false,
        estimatedOutputBytes: 0,
      });
      await rest.dispose();
      const found = new Map(rest.results.map((check) => [check.artifactId, rules.faultOfCheck(check)]));
      refuseFaulty(
        descriptors,
        ({ artifactId }) => refusedCopies.get(artifactId)?.fault ?? found.get(artifactId) ?? null,
      );
      throw error;
    },
    assertCurrent() {
      inventory.assertCurrent();
      captures.assertCurrent();
    },
  } satisfies PackageOriginals);
}

/**
 * Spares repeated checks while many originals are handled in one go. Nothing in the host can change before the code
 * that runs has ended, so the next stretch checks again.
 */
function oncePerStretch(check: () => void): () => void {
  let isChecked = false;
  return () => {
    if (isChecked) return;
    check();
    isChecked = true;
    queueMicrotask(() => {
      isChecked = false;
    });
  };
}

function listEntries(
  inventory: ReportOriginalInventory,
  retained: readonly ExportOriginalDescriptor[],
  caseId: number,
): PackageOriginalEntry[] {
  const entries: PackageOriginalEntry[] = [...inventory.entries];
  for (const { artifactId, revisionId = null, role, sourcePath, baseline, ...descriptor } of retained) {
    if (descriptor.caseId !== caseId || !sourcePath) throw packageOriginalsChanged();
    const displayName = descriptor.displayName || basename(sourcePath);
    entries.push({
      artifactId,
      caseId,
      revisionId,
      role,
      classification: 'original',
      displayName,
      originalName: displayName,
      baseline: createIntegrityResult({ baseline }).baseline,
    });
  }
  if (new Set(entries.map(({ artifactId }) => artifactId)).size < entries.length)
    throw packageOriginalsChanged();
  if (entries.length > MAX_EXPORT_ORIGINALS) throw exportCapacityError(entries.length, MAX_EXPORT_ORIGINALS);
  return entries;
}

function createAdmissionRules(
  entries: readonly PackageOriginalEntry[],
  strictEvidenceIds: readonly number[] = [],
) {
  const strictItems = new Set<number | undefined>(strictEvidenceIds);
  const strict = new Set(
    entries.filter(({ evidenceId }) => strictItems.has(evidenceId)).map(({ artifactId }) => artifactId),
  );
  return {
    /** Judges by the recorded baseline alone: with such a fault, no check could admit the original. */
    faultOfBaseline(original: ExportOriginalDescriptor): string | null {
      const status = baselineStatus(original);
      if (status === 'absent') return strict.has(original.artifactId) ? CUSTODY_NEEDS_HASH : null;
      return status === 'valid' ? null : NO_VALID_HASH;
    },
    faultOfCheck(check: ExportOriginalCheck): string | null {
      const policy = strict.has(check.artifactId) ? 'strict_match' : 'qualified_baseline_absent';
      return isAdmitted(check, policy) ? null : faultOf(check);
    },
  };
}

const CUSTODY_NEEDS_HASH = 'Its custody report requires a recorded hash.';

const baselineStatus = ({ baseline }: ExportOriginalDescriptor) =>
  createIntegrityResult({ baseline }).baseline.status;

/** `payloads` is keyed by source file, since one file can be the original of several records. */
async function splitOriginals(
  descriptors: readonly ExportOriginalDescriptor[],
  payloadSources: readonly string[] = [],
) {
  const payloadKeys = new Set(payloadSources.map(keyOf));
  const payloads = new Map<string, ExportOriginalDescriptor[]>();
  const inPlace: ExportOriginalDescriptor[] = [];
  const refused: RefusedOriginal[] = [];
  let payloadBytes = 0;
  await checkEachInChunks(descriptors, (original) => {
    const key = original.sourcePath && keyOf(original.sourcePath);
    if (!key || !payloadKeys.has(key)) return inPlace.push(original);
    const earlier = payloads.get(key);
    if (earlier) return earlier.push(original);
    const source = findSource(original);
    if (typeof source === 'string') return refused.push({ ...original, fault: source });
    payloadBytes += Number(source.stamp?.size);
    return payloads.set(key, [original]);
  });
  return { payloads, inPlace, refused, payloadBytes };
}

/** Returns what is wrong with a file that isn't there. */
function findSource({ sourcePath }: ExportOriginalDescriptor): FileIdentityRecord | string {
  const faultAfter = (readOutcome: ExportOriginalCheck['readOutcome']) =>
    faultOf({ readOutcome, comparison: 'not_checked' });
  try {
    const source = inspectSource(sourcePath, false);
    return typeof source === 'string' ? faultAfter(source) : source;
  } catch {
    return faultAfter('unreadable');
  }
}

type CopyRead = Omit<PayloadCopy, 'destPath'> & { readonly hash: string; readonly size: number };

/** Returns null if the copy job reported no usable hash or size. */
const describeCopy = (original: ExportOriginalDescriptor, read: CopyRead, operationId: string) =>
  normalizeSha256(read.hash) && isByteCount(read.size)
    ? describeOriginalRead(original, { outcome: 'read', ...read }, operationId)
    : null;
