/*
 * Describes the calls that export a case as a package, check a package and delete one. Each entry
 * turns the page's arguments into one payload with named members, and ties it to a role and to the
 * answers that a caller must tell apart.
 */
import type { GeneratedExport } from '../outputs/saved-output.ts';
import type { ExportPackageOptions, FullExportAnswer } from '../packages/full-export.ts';
import type { PackageDeletion } from '../packages/package-deletion.ts';
import type {
  ChosenZipVerification,
  RecordedPackageFailure,
  RecordedPackageVerification,
} from '../packages/verification.ts';
import { ofCase } from './common-payloads.ts';
import { answers, channel } from './define.ts';

/**
 * Shared by the check and its PDF, so both take the same arguments. The default applies only to an
 * omitted password; null would pass through.
 */
const ofPackage = (caseId: number, packageId: number, password = '') => ({ caseId, packageId, password });

/**
 * `caseExportFull` keeps the first 160 UTF-16 units of `operationId`: an id of 200 arrives as 160
 * and no longer equals the caller's own. `packageDelete` takes one object and copies two members,
 * so extra ones stay behind.
 */
export const packageChannels = {
  caseGetExportPlanPreview: channel(
    'case:getExportPlanPreview',
    'investigator',
    ofCase,
    answers<
      | { readonly ok: true; readonly includeManifest: boolean }
      | { readonly ok: false; readonly reason: 'not_found' }
    >(),
  ),
  caseExportFull: channel(
    'case:exportFull',
    'investigator',
    (
      caseId: number,
      actor?: string,
      signoff: object = {},
      options?: ExportPackageOptions,
      operationId: string = '',
    ) => ({
      caseId,
      actor,
      signoff,
      options,
      operationId: operationId.slice(0, 160),
    }),
    answers<FullExportAnswer>(),
  ),
  caseVerifyExport: channel(
    'case:verifyExport',
    'officer',
    ofPackage,
    answers<RecordedPackageVerification | RecordedPackageFailure>(),
  ),
  caseVerifyExportPdf: channel(
    'case:verifyExportPdf',
    'officer',
    ofPackage,
    answers<GeneratedExport | RecordedPackageFailure | { readonly ok: false; readonly canceled: true }>(),
  ),
  packageVerifyZip: channel(
    'package:verifyZip',
    'officer',
    (zipPath: string, password: string = '', requestId: string = '') => ({ zipPath, password, requestId }),
    answers<ChosenZipVerification>(),
  ),
  packageOpenAndVerifyZip: channel(
    'package:openAndVerifyZip',
    'officer',
    (password: string = '', requestId: string = '') => ({ password, requestId }),
    answers<ChosenZipVerification>(),
  ),
  packageDelete: channel(
    'package:delete',
    'investigator',
    ({ caseId, packageId }: { readonly caseId: number; readonly packageId: number }) => ({
      caseId,
      packageId,
    }),
    answers<PackageDeletion>(),
  ),
} as const;
