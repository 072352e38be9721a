/*
 * Keeps the building plan's settings popover, its card and its menu button in step with the map's
 * state, and turns their markup events into calls that change the plan. The fields work both ways:
 * `settings` reads them into a draft or the next import, and `drawPanel` writes the rendered plan
 * back into them. `init` hands the context to the plan changes and registers `drawPlanControls`
 * for map changes, so handlers alter `maps` or the stored plan and leave the controls to that
 * redraw. `filledFor` carries over from one redraw to the next whether the fields hold a plan or
 * what was typed ahead of an import.
 */
import type { MapPlanPlacement, MapPlanRevision } from '../../../src/shared/cases/map-records.ts';
import { MAX_ZOOM, MIN_ZOOM } from '../../../src/shared/maps/projection.ts';
import { showHiddenControls } from '../../../src/shared/reports/html.ts';
import { changedMembers } from '../../page/changed-members.ts';
import type { PageContext } from '../../page/context.ts';
import { el, make } from '../../page/elements.ts';
import { isBeingChosen } from '../../page/keyboard-choices.ts';
import { onMarkup } from '../../page/markup.ts';
import { runOnce } from '../../page/shared-dialog.ts';
import { drawMap, isEditable, isLocked, maps, onMapChanged, openBundle } from '../state.ts';
import { mayDropPlanDraft } from '../unfinished.ts';
import {
  importPlan,
  qelMapPlanChanges,
  removeActivePlan,
  restorePlanRevision,
  savePlan,
  togglePlanView,
} from './plan-changes.ts';
import { changePlanDraft } from './plan-draft.ts';
import { enterPlanFocus, fitPlan, leavePlanFocus } from './plan-focus.ts';
import { isPlanViewEnabled, renderedPlan } from './shown-plan.ts';

/**
 * Fills the fields while no plan is rendered. Opacity is a fraction here and in a plan but a
 * percentage in its field, so 0.7 appears as 70.
 */
const NEW_PLAN = { name: 'Building Plan', viewMode: 'geographic', opacity: 0.7, minZoom: 2, maxZoom: 19 };

/** What the fields were filled for. Before there is a plan, they hold what the next one will be. */
let filledFor = '';

const field = (id: string) => el<HTMLInputElement | HTMLSelectElement>(`maps-plan-${id}`);
const button = (id: string) => el<HTMLButtonElement>(`maps-plan-${id}`);
/**
 * Pads to two digits, so 3 gives R03 and 12 gives R12; 100 stays whole as R100.
 */
const revisionText = (revision: number): string => `R${String(revision).padStart(2, '0')}`;

/** The settings of the building plan that lies over the map. */
export const qelMapPlanOverlayUi = Object.freeze({
  init(context: PageContext): void {
    qelMapPlanChanges.init(context);
    onMapChanged(drawPlanControls);
    onMarkup('data-qel-action', {
      'maps-plan': togglePanel,
      'maps-plan-import': (control) => runOnce(control, () => importPlan(newPlan())),
      'maps-plan-fit': fitPlan,
      'maps-plan-focus': () => (maps.planFocus ? leavePlanFocus() : enterPlanFocus()),
      'maps-plan-toggle': (control) => runOnce(control, togglePlanView),
      'maps-plan-remove': removeActivePlan,
      'maps-plan-save': (control) => runOnce(control, save),
    });
    onMarkup('data-qel-input', {
      'maps-plan-details'() {
        const plan = renderedPlan();
        if (plan) changePlanDraft(changedMembers(settings(), plan));
        // Without a plan no draft is made, yet the percentage beside the opacity field still has
        // to follow it.
        drawMap();
      },
    });
    onMarkup('data-qel-change', {
      'maps-plan-revision': ({ value }: HTMLSelectElement) => restorePlanRevision(value),
    });
  },
});

async function togglePanel(): Promise<void> {
  // Asks on closing only; if the user keeps the draft, the panel stays open with it.
  if (maps.isPlanOpen && !(await mayDropPlanDraft())) return;
  // Focus has to leave the popover before it is hidden, or keyboard users would lose their place.
  if (el('maps-plan-popover').contains(document.activeElement)) button('menu').focus();
  maps.isPlanOpen = !maps.isPlanOpen;
  maps.planDraft = null;
  if (maps.isPlanOpen) maps.selectedItemId = null; // Delete then means the plan.
  drawMap();
}

/**
 * Reads the fields as a placement without its position. An empty or zero zoom takes its fallback,
 * others are clamped to the map's range, and the maximum is raised to the minimum: 12 and 8 become
 * 12 and 12.
 */
function settings(): Omit<MapPlanPlacement, 'centerLat' | 'centerLng' | 'edgeLat' | 'edgeLng'> {
  const zoomOf = (id: string, fallback: number) =>
    Math.min(MAX_ZOOM, Math.max(MIN_ZOOM, Number(field(id).value) || fallback));
  const minZoom = zoomOf('min-zoom-input', MIN_ZOOM);
  return {
    name: field('name-input').value,
    viewMode: field('mode-select').value,
    opacity: Number(field('opacity-input').value) / 100,
    minZoom,
    maxZoom: Math.max(minZoom, zoomOf('max-zoom-input', MAX_ZOOM)),
  };
}

const newPlan = () => {
  // A blank name becomes the default here, whereas `savePlan` refuses one. Trimming waits until
  // the import, so spaces survive while the user types.
  const { name, ...others } = settings();
  return { ...others, name: name.trim() || NEW_PLAN.name };
};

async function save(): Promise<void> {
  const plan = renderedPlan();
  if (plan) await savePlan(plan);
}

function drawPlanControls(): void {
  const stored = openBundle()?.mapState.activePlan ?? null;
  drawCard(stored);
  button('menu').ariaPressed = String(stored !== null);
  button('menu').ariaExpanded = String(maps.isPlanOpen);
  el('maps-plan-popover').hidden = !maps.isPlanOpen;
  if (maps.isPlanOpen) drawPanel(stored);
  else {
    // Forgetting the subject makes the next opening fill the fields afresh, even if there is still
    // no plan.
    filledFor = '';
    field('name-input').value = ''; // It may name a plan of a case that has been left.
  }
}

function drawCard(plan: MapPlanRevision | null): void {
  el('maps-plan-card').hidden = !plan;
  if (!plan) return;
  const { name, viewMode, revisionNumber } = plan;
  el('maps-plan-card-name').textContent = name || 'Building Plan';
  const kind = viewMode === 'interior' ? 'Interior plan' : 'Geographic overlay';
  el('maps-plan-card-meta').textContent = `${kind} · ${revisionText(revisionNumber)}`;
}

function drawPanel(stored: MapPlanRevision | null): void {
  const { name, viewMode, opacity, minZoom, maxZoom } = renderedPlan() ?? NEW_PLAN;
  const percent = String(Math.round(opacity * 100));
  const values = {
    'name-input': name,
    'mode-select': viewMode,
    'opacity-input': percent,
    'min-zoom-input': String(minZoom),
    'max-zoom-input': String(maxZoom),
  };
  const canEdit = stored !== null && isEditable();
  const subject = stored?.id ?? 'the next plan';
  // Must be compared before `filledFor` is updated. The first draw without a plan fills in the
  // defaults; later ones find the same subject and keep what the user has typed. Removing a plan
  // changes the subject, so the defaults return.
  const isTypedAhead = !stored && filledFor === subject;
  filledFor = subject;
  for (const [id, value] of Object.entries(values)) {
    const control = field(id);
    // The focused field is left alone: a cleared minimum zoom counts as `MIN_ZOOM`, which would
    // otherwise be written back before the user could type a new number.
    if (!isTypedAhead && control !== document.activeElement && control.value !== value) control.value = value;
    // Depends on the lock rather than `canEdit`, because the fields also set up an import when
    // there is no plan yet.
    control.disabled = isLocked();
  }
  // Read from the field, since a focused or typed-ahead value can differ from `percent`.
  el('maps-plan-opacity-value').textContent = `${field('opacity-input').value}%`;
  drawHistory(stored);
  for (const id of ['fit', 'focus']) button(id).disabled = !stored;
  for (const id of ['toggle', 'remove', 'save']) button(id).disabled = !canEdit;
  // Adds to what the loop above has set, so it must come after it. A hidden plan can't be focused,
  // but while the focus lasts the button stays usable as the way back.
  button('focus').disabled ||= !isPlanViewEnabled() && !maps.planFocus;
  button('toggle').textContent = isPlanViewEnabled() || !stored ? 'Hide' : 'Show';
  button('focus').textContent = maps.planFocus ? 'Back to Map' : 'Focus Plan';
  el('maps-plan-status').textContent = stored ? `${name || 'Building plan'} - ${stateOf(viewMode)}` : NO_PLAN;
  el('maps-plan-help').textContent = helpOf(stored);
}

const NO_PLAN = 'No plan in this workspace';

/**
 * The first match wins: in plan focus, unsaved changes are not mentioned.
 */
function stateOf(viewMode: string): string {
  if (maps.planFocus) return 'Plan focus';
  if (!isPlanViewEnabled()) return 'Hidden';
  if (maps.planDraft && isEditable()) return 'Unsaved changes';
  return viewMode === 'interior' ? 'Plan only - Saved' : 'Overlay - Saved';
}

function helpOf(plan: MapPlanRevision | null): string {
  if (isLocked()) return 'Unlock the Incident Map to change the building plan.';
  if (!isEditable()) return '';
  return plan
    ? 'Drag the plan to move it. Drag the blue handle to set size and rotation.'
    : 'Import a JPG or PNG, then drag the plan and blue handle to align its position, size, and rotation.';
}

const versionText = ({ name, revisionNumber }: MapPlanRevision): string =>
  `${name || 'Building Plan'} - ${revisionText(revisionNumber)}`;

/**
 * Lists the saved revisions and selects the active one. While the user is choosing, the list and
 * its selection stay untouched.
 */
function drawHistory(active: MapPlanRevision | null): void {
  const select = el<HTMLSelectElement>('maps-plan-revision-select');
  select.disabled = isLocked();
  if (isBeingChosen(select)) return;
  const revisions = openBundle()?.mapState.planRevisions ?? [];
  const options = revisions.map((revision) => {
    const { id, planId, sourceOriginalName } = revision;
    const text = versionText(revision);
    // Each new plan begins with the same name and number.
    const isShared = revisions.some((other) => other.planId !== planId && versionText(other) === text);
    // Two plans that both read "Building Plan - R01" are told apart by their file names; revisions
    // of one plan don't count as a clash.
    const file = isShared ? ` (${showHiddenControls(sourceOriginalName)})` : '';
    return make('option', { value: id }, text + file);
  });
  // The empty value stands for no active plan, and `restorePlanRevision` ignores it if chosen.
  if (!active)
    options.unshift(
      make('option', { value: '' }, revisions.length ? 'Choose a saved version' : 'No plan imported'),
    );
  // Both sides are read through `text`, which collapses white space, so odd spacing in a name
  // doesn't look like a change.
  const textOf = (all: Iterable<HTMLOptionElement>) =>
    [...all].map(({ value, text }) => value + text).join('\n');
  // An open list would close if its options were replaced.
  if (textOf(options) !== textOf(select.options)) select.replaceChildren(...options);
  // Set after any replacement, so that the option exists. It also puts the list back on the active
  // revision when a restore was cancelled or refused.
  select.value = active?.id ?? '';
}
