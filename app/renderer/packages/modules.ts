import type { PageModule } from '../page/context.ts';
import { qelPackagePasswordUi } from './password-prompt.ts';
import { qelExportVerificationUi } from './verification/export-verification-ui.ts';

/** The pages around export packages: preview, options, verification and folder rules. */
export const packageModules: readonly PageModule[] = [
  // One line for each module.
  qelExportVerificationUi,
  qelPackagePasswordUi,
];
