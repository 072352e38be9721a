import type { PageModule } from '../page/context.ts';

/** The Settings view and its panes. */
export const settingsModules: readonly PageModule[] = [];
