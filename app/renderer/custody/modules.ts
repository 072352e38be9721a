import type { PageModule } from '../page/context.ts';
import { qelCustodyMediaUi } from './custody-media.ts';
import { qelCustodyPanelUi } from './custody-panel.ts';
import { qelCustodyPdfUi } from './custody-pdf.ts';
import { qelCustodyRecordUi } from './custody-record.ts';
import { qelCustodyState } from './custody-state.ts';
import { qelCustodyTimelineUi } from './custody-timeline.ts';
import { qelCustodyEventUi } from './event-dialog.ts';
import { qelCustodyIntegrity } from './integrity-review.ts';
import { qelPhysicalItemUi } from './physical-item-dialog.ts';

/** The Evidence tab and its dialogs. */
export const custodyModules: readonly PageModule[] = [
  qelCustodyState,
  qelCustodyPanelUi,
  qelCustodyRecordUi,
  qelCustodyTimelineUi,
  qelCustodyMediaUi,
  qelCustodyPdfUi,
  qelCustodyIntegrity,
  qelCustodyEventUi,
  qelPhysicalItemUi,
];
