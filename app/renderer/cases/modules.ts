import type { PageModule } from '../page/context.ts';
import { qelActiveCaseUi } from './active-case-hero.ts';
import { qelAllCasesUi } from './all-cases.ts';
import { qelCaseChanges } from './case-changes.ts';
import { qelCaseHeroUi } from './case-header.ts';
import { qelCaseNotesUi } from './case-notes.ts';
import { qelCaseReferencesUi } from './case-references.ts';
import { qelCaseStatusUi } from './case-status.ts';
import { qelCaseWorkspaceUi } from './case-workspace.ts';
import { qelCloseCaseUi } from './close-case.ts';
import { qelConclusionUi } from './conclusion.ts';
import { qelDashboardCasesUi } from './dashboard.ts';
import { qelEditCaseDetailsUi } from './edit-case-details.ts';
import { qelIncidentTimingUi } from './incident-timing.ts';
import { qelLossImpactUi } from './loss-impact.ts';
import { qelNewCaseFilesUi } from './new-case-files.ts';
import { qelCaseWizardUi } from './new-case-wizard.ts';
import { qelNotesTemplateUi } from './note-template-menu.ts';
import { qelNotesToolbarUi } from './notes-toolbar.ts';
import { qelPartyChanges } from './party-changes.ts';
import { qelPartyDetailsUi } from './party-details.ts';
import { qelPeopleAssetsUi } from './people-assets.ts';
import { qelPurgeCaseUi } from './purge-case.ts';

/** The case lists and the case workspace. */
export const caseModules: readonly PageModule[] = [
  qelCaseChanges,
  qelCaseWorkspaceUi,
  qelActiveCaseUi,
  qelCaseHeroUi,
  qelCaseStatusUi,
  qelIncidentTimingUi,
  qelCaseReferencesUi,
  qelNotesToolbarUi,
  qelNotesTemplateUi,
  qelCaseNotesUi,
  qelConclusionUi,
  qelPartyChanges,
  qelPartyDetailsUi,
  qelPeopleAssetsUi,
  qelLossImpactUi,
  qelCaseWizardUi,
  qelNewCaseFilesUi,
  qelEditCaseDetailsUi,
  qelCloseCaseUi,
  qelPurgeCaseUi,
  qelDashboardCasesUi,
  qelAllCasesUi,
];
