import type { PageModule } from '../page/context.ts';
import { provideView } from '../page/view-work.ts';

/** The Global Heat Map, which loads when it is first opened. */
export const heatModules: readonly PageModule[] = [
  { init: () => provideView('global-heatmap', { load: () => import('./heatmap-view.ts') }) },
];
