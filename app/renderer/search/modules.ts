import type { PageModule } from '../page/context.ts';
import { provideView } from '../page/view-work.ts';
import { qelStoredPanes } from './stored-panes.ts';

/** The search over all cases, which loads when it is first opened. */
export const searchModules: readonly PageModule[] = [
  qelStoredPanes,
  { init: () => provideView('global-search', { load: () => import('./search-view.ts') }) },
];
