import { isSha256 } from '../values/hash.ts';
import { readRecord } from '../values/read.ts';
import { isRecordedTime } from '../values/time.ts';

/** Says in an audit row that an original came in verified. Readers accept it only with exactly these members. */
export interface VerifiedIntake {
  readonly version: 1;
  readonly sha256: string;
  readonly sizeBytes: number;
  readonly startedAt: string;
  readonly completedAt: string;
  /** The id of the intake's staging operation: after a crash, recovery looks for it. */
  readonly operationId: string;
  readonly sourceKind: 'selected_source_file' | 'received_upload_bytes';
}

/** Returns the record if it is valid and matches this original. Otherwise null: the baseline's origin is unknown. */
export function readVerifiedIntake(
  value: unknown,
  original: Pick<VerifiedIntake, 'sha256' | 'sizeBytes' | 'sourceKind'>,
): VerifiedIntake | null {
  const given = readRecord(value);
  const { version, sha256, sizeBytes, startedAt, completedAt, operationId, sourceKind } = given;
  const isWhole =
    Object.keys(given).length === 7 &&
    version === 1 &&
    sourceKind === original.sourceKind &&
    typeof operationId === 'string' &&
    /^[\w-]{1,160}$/.test(operationId) &&
    isSha256(sha256) &&
    sha256 === original.sha256.toLowerCase() &&
    Number.isSafeInteger(sizeBytes) &&
    Number(sizeBytes) >= 0 &&
    sizeBytes === original.sizeBytes &&
    isRecordedTime(startedAt) &&
    isRecordedTime(completedAt) &&
    Date.parse(startedAt) <= Date.parse(completedAt);
  return isWhole
    ? ({ version, sha256, sizeBytes, startedAt, completedAt, operationId, sourceKind } as VerifiedIntake)
    : null;
}
