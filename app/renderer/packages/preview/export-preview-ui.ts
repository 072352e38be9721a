/*
 * Runs the Export Preview view: it draws the open case into the page's fixed elements and redraws
 * as the host's answers come in. Entering the view or loading a case or the state leads to
 * refresh, which draws at once from what is known, then asks for the export plan and, if needed,
 * the custody states. Each answer is stored in a shared object and followed by another redraw. The
 * fill function remembers what every part was drawn from and skips those whose sources are
 * unchanged, which keeps repeated redraws cheap. Leaving the view or the case empties the page and
 * drops pending answers.
 */
import type { CaseBundle } from '../../../src/shared/cases/case-bundle.ts';
import type { EvidenceItem } from '../../../src/shared/cases/evidence-item.ts';
import type { CustodyStateMap } from '../../../src/shared/custody/custody-event.ts';
import { getClassificationDisplay, ownMarkingOf } from '../../../src/shared/reports/classification.ts';
import { normalizeStorageRules } from '../../../src/shared/settings/storage-settings.ts';
import type { PageContext } from '../../page/context.ts';
import { el } from '../../page/elements.ts';
import { keepScrolled, keepSelection } from '../../page/keep-selection.ts';
import { onMarkup } from '../../page/markup.ts';
import { onCaseLeft, onCaseLoaded } from '../../page/open-case.ts';
import { perform } from '../../page/operations.ts';
import { onOtherUser } from '../../page/session.ts';
import { provideView } from '../../page/view-work.ts';
import { onStateLoaded } from '../../page/workspace.ts';
import {
  buildCustodyItems,
  buildDigitalEvidence,
  buildNotesAndThumbnails,
  isCustodyItem,
} from './evidence-page.ts';
import { buildActivityLog, buildDisabledManifest, buildManifestPreview } from './manifest-page.ts';
import { type Part, present, revealControls } from './page-parts.ts';
import { showPhotos } from './party-sections.ts';
import { buildReportPage } from './report-page.ts';
import { buildSavedPackages } from './saved-packages.ts';
import { clearExportSignoff, showSignoffOf } from './sign-off.ts';
import { buildWorkstreamPage } from './workstream-page.ts';

/** What the host has answered since the case was last loaded. */
interface Answers {
  /**
   * Undefined until the plan arrives; the storage settings decide in the meantime.
   */
  includeManifest?: boolean;
  /**
   * Undefined also means that the host hasn't answered, which the custody table shows as a dash
   * and not as "Not tracked".
   */
  custodyStates?: CustodyStateMap;
}

/**
 * Set by init, which has to run before any other function here.
 */
let context: Pick<PageContext, 'api' | 'state'>;
/**
 * Cases and state also load while another view is open. Refresh does nothing then, and entering
 * the view catches up.
 */
let isShown = false;
/** Replaced at every load, so that a late answer lands in an object that nobody reads. */
let answers: Answers = {};
/** The list whose images the host has granted to the page. It does so when it answers with the plan. */
let grantedEvidence: CaseBundle['evidence'] | null = null;
/** The values that each part of the view was drawn from, by its element's id. */
const drawnFrom = new Map<string, readonly unknown[]>();

/** Export Preview: what a package of the open case would hold, and the packages saved so far. */
export const qelExportPreviewUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    provideView('export-preview', {
      needsCase: true,
      enter() {
        // Has to come before the refresh, which returns at once while the view counts as hidden.
        isShown = true;
        refresh();
      },
      leave() {
        isShown = false;
        clear();
      },
    });
    onCaseLoaded(refresh);
    onStateLoaded(refresh);
    onCaseLeft(clear);
    onOtherUser(clearExportSignoff);
    onMarkup('data-qel-action', {
      'verify-saved-package'({ dataset }) {
        // Without an open case the action does nothing. The package id is text in the dataset and
        // is turned into a number for the modal.
        const { bundle } = context.state;
        return bundle && perform('openVerifyExportModal', bundle.case.id, Number(dataset.packageId));
      },
    });
  },
});

/** Draws at once, and again as the plan and the custody states arrive. */
function refresh(): void {
  const { api, state } = context;
  if (!isShown || !state.bundle) return;
  const { case: record, evidence } = state.bundle;
  // Each refresh keeps its own object and compares it with the shared one when an answer arrives.
  // If the case was reloaded or the view was left in between, the two differ and the answer is
  // ignored.
  const theseAnswers: Answers = {};
  answers = theseAnswers;
  redraw();

  api.caseGetExportPlanPreview(record.id).then(
    (answer) => {
      if (!answer.ok || answers !== theseAnswers) return;
      answers.includeManifest = answer.includeManifest;
      // Stores the very list that this request was made for. The drawing code compares by
      // identity, so a reloaded list shows no images until its own plan has arrived.
      grantedEvidence = evidence;
      redraw();
    },
    (error) => console.error('The export plan could not be loaded.', error),
  );
  // Without custody items the table isn't drawn, so there is nothing to ask for.
  if (!evidence.some(isCustodyItem)) return;
  api.evidenceCustodyStates(record.id).then(
    (states) => {
      if (answers !== theseAnswers) return;
      answers.custodyStates = states;
      redraw();
    },
    (error) => console.error('The custody states could not be loaded.', error),
  );
}

const redraw = (): void => keepScrolled(el('view-export-preview'), () => keepSelection(renderExportPreview));

function renderExportPreview(): void {
  const { bundle, settings } = context.state;
  if (!bundle) return;
  const { case: record, notes, findings, tasks, comments, evidence, packages, logs } = bundle;
  // The default applies only to undefined, so a plan that answers false still switches the
  // manifest off, whatever the settings say.
  const { custodyStates, includeManifest = normalizeStorageRules(settings.storage).includeManifest } =
    answers;
  const areImagesGranted = grantedEvidence === evidence;
  const display = (code: unknown) => getClassificationDisplay(code, { settings });
  const markingOf = ({ classificationCode }: EvidenceItem) =>
    ownMarkingOf(classificationCode, record.classificationCode, display);
  showSignoffOf(record.id);

  fill('exp-packages', [packages], () => [buildSavedPackages(packages)]);
  fill('exp-report', [record, notes, settings], () => buildReportPage(bundle, settings));
  fill('exp-workstream', [findings, tasks, comments], () => buildWorkstreamPage(bundle));
  // Markings depend on the case's own classification and on the settings as well as on the items,
  // so both parts that show them must list all three as sources.
  const marked = [evidence, record.classificationCode, settings];
  fill('exp-files', marked, () => buildDigitalEvidence(evidence, markingOf));
  // Until the host answers, the states come from the getCustodyStates operation if it gives any,
  // else from an empty map. The last argument stays false for both, so a missing state isn't yet
  // reported as untracked.
  fill('exp-custody', [evidence, custodyStates], () => [
    buildCustodyItems(evidence, custodyStates ?? perform('getCustodyStates') ?? {}, Boolean(custodyStates)),
  ]);
  fill('exp-notes', [...marked, areImagesGranted], () =>
    buildNotesAndThumbnails(evidence, areImagesGranted, markingOf),
  );
  fill('exp-manifest', [evidence, includeManifest], () =>
    includeManifest ? buildManifestPreview(evidence) : buildDisabledManifest(),
  );
  fill('exp-signoff-investigator', [record], () => [record.investigator]);
  fill('exp-activity', [logs], () => [buildActivityLog(logs)]);
  showPages(true);
  showPhotos(record);
}

/** Redraws a part only when one of its sources has changed, so that images and the focus stay. */
function fill(id: string, sources: readonly unknown[], build: () => readonly Part[]): void {
  // Sources are compared by identity and position. A list changed in place goes unnoticed, and a
  // value that a builder reads but the call doesn't list leaves the part stale. An id that was
  // never drawn has no entry and so is built.
  if (drawnFrom.get(id)?.every((source, index) => source === sources[index])) return;
  el(id).replaceChildren(...present(build()));
  revealControls(el(id));
  drawnFrom.set(id, sources);
}

/**
 * The order matters: the map's keys say which elements to empty, so it is cleared after the loop.
 * If its entries stayed, the next fill with the same sources would skip the emptied elements and
 * leave them blank.
 */
function clear(): void {
  answers = {};
  grantedEvidence = null;
  for (const id of drawnFrom.keys()) el(id).replaceChildren();
  drawnFrom.clear();
  showPages(false);
}

function showPages(hasPages: boolean): void {
  el('exp-preview-wrap').hidden = !hasPages;
  el('exp-preview-empty').hidden = hasPages;
}
