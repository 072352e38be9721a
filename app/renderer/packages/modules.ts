import type { PageModule } from '../page/context.ts';
import { qelExportOptionsUi } from './export-options.ts';
import { qelSelectedExportUi } from './export-runs.ts';
import { qelExportFoldersUi } from './folders/export-folders-ui.ts';
import { qelPackagePasswordUi } from './password-prompt.ts';
import { qelExportPreviewUi } from './preview/export-preview-ui.ts';
import { qelExportVerificationUi } from './verification/export-verification-ui.ts';

/** The pages around export packages: preview, options, verification and folder rules. */
export const packageModules: readonly PageModule[] = [
  // One line for each module.
  qelExportVerificationUi,
  qelExportPreviewUi,
  qelExportOptionsUi,
  qelSelectedExportUi,
  qelExportFoldersUi,
  qelPackagePasswordUi,
];
