import type { PageModule } from '../page/context.ts';
import { qelEvidenceNotes } from './evidence-notes.ts';

/** The Files tab, File Intake and the Evidence Library. */
export const evidenceModules: readonly PageModule[] = [qelEvidenceNotes];
