import type { PageModule } from '../page/context.ts';
import { qelReconDrawer } from './drawer.ts';

export const modules: readonly PageModule[] = [qelReconDrawer];
