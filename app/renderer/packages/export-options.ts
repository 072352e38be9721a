/*
 * Runs the dialog that leads to a package export. Opening it reloads the case, has the user accept
 * changes made by others, fetches the statements and fills in the hints and the available options.
 * Generating reads the form, closes the dialog, asks for a password if wanted, and checks the case
 * once more before `runExportPackage` takes over. `offered` links the two halves: it is the case
 * the dialog described, against which the second check is made. If that check sends the user back
 * to the case, `keptTicks` carries the choices to the next opening.
 */
import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import { describePhotoCount, hasEntityPhoto } from '../../src/shared/cases/entity-photo.ts';
import type { EvidenceItem } from '../../src/shared/cases/evidence-item.ts';
import { normalizeStorageRules } from '../../src/shared/settings/storage-settings.ts';
import type { StatementRecord } from '../../src/shared/statements/statement-record.ts';
import { countOf } from '../../src/shared/text.ts';
import { activeCaseFiles } from '../evidence/case-files.ts';
import { formatActionError } from '../page/action-error.ts';
import type { PageContext } from '../page/context.ts';
import { el } from '../page/elements.ts';
import { onMarkup } from '../page/markup.ts';
import { followCase, loadActiveCaseBundle, onCaseLeft } from '../page/open-case.ts';
import { perform } from '../page/operations.ts';
import { runOnce } from '../page/shared-dialog.ts';
import { type ExportContext, runExportPackage } from './export-runs.ts';
import { promptForPackagePassword } from './password-prompt.ts';
import { collectExportSignoffValues } from './preview/sign-off.ts';
import { acceptUnseenChanges } from './unseen-changes.ts';

let context: ExportContext & Pick<PageContext, 'modals'>;
/** The case as it was when the dialog opened. */
let offered: CaseBundle;
/** What was ticked when the user chose to look at the case first, for when the dialog opens again. */
const keptTicks = new Map<HTMLInputElement, boolean>();

/** The dialog in which the user chooses what a package holds and how it is packed. */
export const qelExportOptionsUi = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onMarkup('data-qel-action', {
      'case-export-package': (button) => runOnce(button, handleExportPackage),
      'export-options-generate': generatePackage,
    });
    onMarkup('data-qel-change', { 'export-options-compress': syncPasswordAvailability });
    // The kept ticks were chosen for one case and mustn't appear in the dialog of another.
    onCaseLeft(() => keptTicks.clear());
  },
});

const option = (name: string) => el<HTMLInputElement>(`exp-opt-${name}`);

async function handleExportPackage(): Promise<void> {
  const { api, state, showToast } = context;
  // `state.bundle` is read before the load, so `loadAccepted` can compare with what the user had
  // on screen. Without an open case, nothing happens.
  const bundle = state.bundle && (await loadAccepted(state.bundle));
  if (!bundle) return;
  const isSameCase = followCase();
  try {
    const statements = await api.statementList(bundle.case.id);
    // The statements are fetched after the case was accepted, so the case may have been left
    // meanwhile. In that event neither the dialog nor an error appears.
    if (isSameCase()) openOptions(bundle, statements);
  } catch (error) {
    console.error('The statements could not be loaded before the export.', error);
    if (isSameCase()) showToast(formatActionError('Loading the statements', error), 'error', 7000);
  }
}

/**
 * Loads the case before the options open, and again before the export begins. Returns null if its user wants to look at what
 * others have changed meanwhile, or if it can't be loaded.
 */
async function loadAccepted(shown: CaseBundle): Promise<CaseBundle | null> {
  const isSameCase = followCase();
  try {
    const loaded = await loadActiveCaseBundle();
    // The load comes first, then the question about changes since `shown`, and last the check that
    // the case is still open, because the question may stay unanswered for long. The result is the
    // fresh bundle, not `shown`.
    return loaded && (await acceptUnseenChanges(context.api, shown)) && isSameCase() ? loaded : null;
  } catch (error) {
    console.error('The case could not be loaded before its export.', error);
    context.showToast(formatActionError('Loading the case', error), 'error', 7000);
    return null;
  }
}

function openOptions(bundle: CaseBundle, statements: readonly StatementRecord[]): void {
  const { state, modals } = context;
  offered = bundle;
  // The order of these steps matters: defaults, then kept ticks, then availability. A map option
  // that was kept ticked is thus cleared again if no workspace is locked any more.
  el<HTMLFormElement>('export-options-form').reset();
  for (const [box, isTicked] of keptTicks) box.checked = isTicked;
  keptTicks.clear();
  el('exp-files-hint').textContent = describeFiles(activeCaseFiles({ bundle }), countPhotos(bundle));
  const finalized = statements.filter(({ status }) => status === 'finalized');
  // Records that share a statement number count once: finalized records numbered 1, 1 and 2 give
  // "2 finalized statements are always included".
  const count = new Set(finalized.map(({ statementNumber }) => statementNumber)).size;
  el('exp-statements').hidden = !count;
  el('exp-statements-hint').textContent =
    `${countOf(count, 'finalized statement')} ${count === 1 ? 'is' : 'are'} always included`;
  const lockedMaps = bundle.mapWorkspaces.filter(({ locked }) => locked).length;
  el('exp-maps-hint').textContent =
    `${lockedMaps ? countOf(lockedMaps, 'locked workspace') : 'No locked workspaces'}; drafts are excluded`;
  setAvailable(option('maps'), lockedMaps > 0, 'No locked Incident Map workspace for this case');
  const { includeManifest } = normalizeStorageRules(state.settings.storage);
  setAvailable(option('manifest'), includeManifest, 'Manifest is disabled in Storage settings');
  // Needs the final state of the compress box, so it follows the reset and the kept ticks.
  syncPasswordAvailability();
  modals.open(el('export-options-modal'), {
    labelledBy: 'export-options-title',
    initialFocus: '#export-options-generate',
  });
}

/** The ticks under "Select for export" are for the ZIP of selected files: a package holds every file. */
function describeFiles(files: readonly EvidenceItem[], photoCount: number): string {
  // A photo shows a witness's face to whoever gets the package.
  if (photoCount) {
    // Calls itself with no photos to word the files alone, then adds the photos. Without files the
    // first part is 0 and is filtered out, so the hint names only the photos.
    return [files.length && describeFiles(files, 0), describePhotoCount(photoCount)]
      .filter(Boolean)
      .join(', and ');
  }
  // Anything but 1 counts as unticked, a missing value too. Five files with two unticked give "All
  // 5 files, also the 2 that aren't ticked for export".
  const unticked = files.filter(({ exportSelected }) => exportSelected !== 1).length;
  if (!files.length) return 'Digital evidence files';
  if (files.length === 1) return unticked ? "1 file, though it isn't ticked for export" : '1 file';
  const also = `, also the ${unticked} that ${unticked === 1 ? "isn't" : "aren't"} ticked for export`;
  return `All ${files.length} files${unticked ? also : ''}`;
}

const countPhotos = ({ case: { people, vehicles, assets, alarms } }: CaseBundle): number =>
  [people, vehicles, assets, alarms].flat().filter((party) => hasEntityPhoto({ ...party })).length;

/**
 * A password can be chosen only for a compressed package, so unticking compression clears the
 * password box as well.
 */
function syncPasswordAvailability(): void {
  setAvailable(option('password'), option('compress').checked);
}

function setAvailable(box: HTMLInputElement, isAvailable: boolean, whyNot = ''): void {
  box.disabled = !isAvailable;
  // This can clear a tick but never set one: an option that becomes available again stays unticked
  // until the user ticks it.
  box.checked &&= isAvailable;
  (box.parentElement as HTMLElement).title = isAvailable ? '' : whyNot;
}

async function generatePackage(): Promise<void> {
  const caseId = offered.case.id;
  // The sign-off and the ticks are read before the dialog closes, so the waits below can't change
  // them. An option made unavailable has lost its tick and is sent as false.
  const signoff = collectExportSignoffValues();
  const options = {
    includeFiles: option('files').checked,
    includeEvidenceCoc: option('evidence').checked,
    includeReport: option('report').checked,
    includeTimeline: option('timeline').checked,
    includeLinkAnalysis: option('links').checked,
    linkAnalysisPositions: perform('linkAnalysisPositions', caseId) ?? [],
    includeIncidentMap: option('maps').checked,
    includeRecon: option('recon').checked,
    includeManifest: option('manifest').checked,
    compress: option('compress').checked,
  };
  context.modals.close(el('export-options-modal'));
  const needsPassword = option('password').checked;
  const packagePassword = needsPassword ? await promptForPackagePassword({ confirmPassword: true }) : '';
  // Cancelling the password prompt ends the export quietly. No ticks are kept here, so the next
  // opening starts from the form's defaults.
  if (needsPassword && !packagePassword) return;
  // Others may have changed the case while the dialog or the password prompt was open, so it is
  // compared again with what the dialog offered.
  if (!(await loadAccepted(offered))) {
    // Disabled boxes are left out because their state comes from the case and the settings, not
    // from the user. The password isn't kept and has to be entered again.
    const boxes = el('export-options-form').querySelectorAll<HTMLInputElement>('input:enabled');
    for (const box of boxes) keptTicks.set(box, box.checked);
    return;
  }
  // Not awaited: this function would keep the password for as long as the export runs.
  void runExportPackage(context, caseId, signoff, {
    ...options,
    ...(packagePassword && { packagePassword }),
  });
}
