import type { PageModule } from '../page/context.ts';

/** The Files tab, File Intake and the Evidence Library. */
export const evidenceModules: readonly PageModule[] = [];
