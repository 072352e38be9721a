import type { PageModule } from '../page/context.ts';
import { provideView } from '../page/view-work.ts';

/** Link Analysis, which loads when it is first opened. */
export const graphModules: readonly PageModule[] = [
  { init: () => provideView('graph', { load: () => import('./graph-view.ts') }) },
];
