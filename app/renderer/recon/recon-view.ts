import type { PageModule } from '../page/context.ts';
import { qelReconDrawer } from './drawer.ts';
import { qelReconRecords } from './records.ts';

export const modules: readonly PageModule[] = [qelReconRecords, qelReconDrawer];
