import type { PageModule } from '../page/context.ts';
import { provideView } from '../page/view-work.ts';

/** The Incident Map, which loads when it is first opened. */
export const mapsModules: readonly PageModule[] = [
  { init: () => provideView('maps', { load: () => import('./maps-view.ts') }) },
];
