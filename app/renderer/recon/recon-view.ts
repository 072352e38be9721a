import type { PageModule } from '../page/context.ts';
import { qelReconDrawer } from './drawer.ts';
import { qelReconRecords } from './records.ts';
import { qelReconShownEvents } from './shown-events.ts';

export const modules: readonly PageModule[] = [qelReconRecords, qelReconShownEvents, qelReconDrawer];
