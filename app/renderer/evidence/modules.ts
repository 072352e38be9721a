import type { PageModule } from '../page/context.ts';
import { qelEvidenceDetailUi } from './detail-popup.ts';
import { qelEntityPhotos } from './entity-photos.ts';
import { qelEvidenceNotes } from './evidence-notes.ts';
import { qelExportSelectionUi } from './export-selection.ts';
import { qelFileDrawerUi } from './file-drawer.ts';
import { qelFileHashPaneUi } from './file-hash-pane.ts';
import { qelFileImport } from './file-import.ts';
import { qelFileRemovalUi } from './file-removal.ts';
import { qelFilesListUi } from './files-list.ts';
import { qelFlagEditorUi } from './flag-editor.ts';
import { qelFilenameLock } from './intake/filename-lock.ts';
import { qelIntakeDetailUi } from './intake/intake-detail.ts';
import { qelIntakeController } from './intake/intake-view.ts';
import { qelIntakeDrafts } from './intake/naming-drafts.ts';
import { qelIntegrityCheckUi } from './integrity-check.ts';
import { qelEvidenceLibraryUi } from './library.ts';
import { qelOwnTicks } from './own-ticks.ts';
import { qelEvidenceReviewCopy } from './save-as/review-copy-ui.ts';
import { qelTabHintsUi } from './tab-hints.ts';

/** The Files tab, File Intake and the Evidence Library. */
export const evidenceModules: readonly PageModule[] = [
  qelEvidenceNotes,
  qelEvidenceDetailUi,
  qelFileDrawerUi,
  qelFileHashPaneUi,
  qelOwnTicks,
  qelFilesListUi,
  qelExportSelectionUi,
  qelFileRemovalUi,
  qelTabHintsUi,
  qelEvidenceLibraryUi,
  qelEntityPhotos,
  qelFileImport,
  qelFlagEditorUi,
  qelEvidenceReviewCopy,
  qelIntegrityCheckUi,
  qelIntakeDrafts,
  qelFilenameLock,
  qelIntakeDetailUi,
  qelIntakeController,
];
