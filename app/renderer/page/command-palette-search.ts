/*
 * Turns what is typed into the palette's sections, each with a few items that say what to show and
 * what to do. Text is matched by one row search for each kind of record, and a blank search offers
 * cases and quick actions instead. Nothing is opened here: an item carries its action as plain
 * data for the caller to carry out.
 */
import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import type { CaseSummary } from '../../src/shared/cases/case-summary.ts';
import { getEvidenceCode } from '../../src/shared/evidence/item-types.ts';
import { createRowSearch } from './row-search.ts';
import type { PageState } from './state.ts';
import type { ViewName } from './view-table.ts';

/**
 * The kind tells which ids come with it. Evidence needs its case's id as well, so that the action
 * is complete without the page's state.
 */
export type PaletteAction =
  | { readonly kind: 'open-case'; readonly caseId: number }
  | { readonly kind: 'open-evidence'; readonly caseId: number; readonly evidenceId: number }
  | { readonly kind: 'show-view'; readonly view: ViewName }
  | { readonly kind: 'show-tasks' }
  | { readonly kind: 'new-case' };

export interface PaletteItem {
  readonly icon: string;
  readonly title: string;
  /**
   * May be empty, as for evidence without a type.
   */
  readonly detail: string;
  readonly action: PaletteAction;
}

export interface PaletteSection {
  readonly label: string;
  readonly items: readonly PaletteItem[];
}

/**
 * Applied after the search, so it limits what is shown and not what is looked through.
 */
const MOST_PER_SECTION = 5;

const showView = (view: ViewName): PaletteAction => ({ kind: 'show-view', view });

const QUICK_ACTIONS: readonly PaletteItem[] = [
  {
    icon: 'plus',
    title: 'New Case',
    detail: 'Create a new investigation case',
    action: { kind: 'new-case' },
  },
  { icon: 'gauge', title: 'Dashboard', detail: 'Go to dashboard', action: showView('dashboard') },
  { icon: 'chart-column', title: 'Reports', detail: 'Open reports view', action: showView('reports') },
  { icon: 'gear', title: 'Settings', detail: 'Open application settings', action: showView('settings') },
];

/** The lines of a row are searched one by one: what is typed has no line break. */
const lines = (...texts: readonly string[]): string => texts.join('\n');
const searchCases = createRowSearch((one: CaseSummary) => lines(one.caseNo, one.title, one.investigator));
/**
 * The code is searched along with the names, so "ev-0012" finds the item with id 12.
 */
const searchEvidence = createRowSearch((one: CaseBundle['evidence'][number]) =>
  lines(getEvidenceCode(one), one.storedName, one.originalName, one.docType),
);
const searchTasks = createRowSearch((one: CaseBundle['tasks'][number]) => one.title);

/** Searches all cases, and the evidence and tasks of the open case. */
export function searchPalette(
  typed: string,
  { cases, bundle }: Pick<PageState, 'cases' | 'bundle'>,
): readonly PaletteSection[] {
  const foundCases = searchCases(cases, typed)
    .slice(0, MOST_PER_SECTION)
    .map((one) => ({
      icon: 'briefcase',
      title: joined(one.caseNo, one.title),
      detail: joined(one.status, one.investigator),
      action: { kind: 'open-case', caseId: one.id } as const,
    }));
  // Leaves before evidence and tasks are searched; the cases above were searched with the same
  // blank text.
  if (!typed.trim()) {
    return [
      { label: 'Cases', items: foundCases },
      { label: 'Quick Actions', items: QUICK_ACTIONS },
    ];
  }

  // Without an open case the list is empty, so the 0 for a missing case id never gets into an
  // action. The title takes the stored name first, then the original one.
  const foundEvidence = searchEvidence(bundle?.evidence ?? [], typed)
    .slice(0, MOST_PER_SECTION)
    .map((one) => ({
      icon: 'file',
      title: joined(getEvidenceCode(one), one.storedName || one.originalName || 'Evidence item'),
      detail: one.docType,
      action: { kind: 'open-evidence', caseId: bundle?.case.id ?? 0, evidenceId: one.id } as const,
    }));
  // Completion wins over a due date. A due date is cut to its first ten characters:
  // "2026-03-05T12:00:00.000Z" becomes "Due 2026-03-05".
  const foundTasks = searchTasks(bundle?.tasks ?? [], typed)
    .slice(0, MOST_PER_SECTION)
    .map((one) => ({
      icon: 'check',
      title: one.title,
      detail: one.completedAt ? 'Completed' : one.dueDate ? `Due ${one.dueDate.slice(0, 10)}` : 'Open',
      action: { kind: 'show-tasks' } as const,
    }));
  // A section without a match is still returned, with an empty list.
  return [
    { label: 'Cases', items: foundCases },
    { label: 'Evidence', items: foundEvidence },
    { label: 'Tasks', items: foundTasks },
  ];
}

/**
 * Empty parts are left out together with their separator: "CASE-2" with no title stays "CASE-2".
 */
const joined = (...parts: readonly string[]): string => parts.filter(Boolean).join(' - ');
