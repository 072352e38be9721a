import type { PageModule } from '../page/context.ts';
import { provideView } from '../page/view-work.ts';

/** Timeline Reconstruction, which loads when it is first opened. */
export const reconModules: readonly PageModule[] = [
  { init: () => provideView('recon', { load: () => import('./recon-view.ts') }) },
];
