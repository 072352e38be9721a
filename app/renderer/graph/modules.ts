import type { PageModule } from '../page/context.ts';
import { provideView } from '../page/view-work.ts';
import { enter, modules } from './graph-view.ts';

/** Link Analysis. */
export const graphModules: readonly PageModule[] = [
  ...modules,
  { init: () => provideView('graph', { enter }) },
];
