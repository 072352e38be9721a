import type { PageModule } from '../page/context.ts';
import { provideView } from '../page/view-work.ts';

/** The Reports view, which loads when it is first opened. */
export const reportModules: readonly PageModule[] = [
  { init: () => provideView('reports', { load: () => import('./reports-view.ts') }) },
];
