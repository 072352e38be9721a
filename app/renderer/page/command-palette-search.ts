import { getEvidenceCode } from '../../src/shared/evidence/item-types.ts';
import type { PageState } from './state.ts';
import type { ViewName } from './view-table.ts';

export type PaletteAction =
  | { readonly kind: 'open-case'; readonly caseId: number }
  | { readonly kind: 'show-view'; readonly view: ViewName }
  | { readonly kind: 'show-tasks' }
  | { readonly kind: 'new-case' };

export interface PaletteItem {
  readonly icon: string;
  readonly title: string;
  readonly detail: string;
  readonly action: PaletteAction;
}

export interface PaletteSection {
  readonly label: string;
  readonly items: readonly PaletteItem[];
}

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

/** Searches all cases, and the evidence and tasks of the open case. */
export function searchPalette(
  typed: string,
  { cases, bundle }: Pick<PageState, 'cases' | 'bundle'>,
): readonly PaletteSection[] {
  const query = typed.trim().toLowerCase();
  const firstWith = <Found>(all: readonly Found[] = [], textsOf: (one: Found) => readonly string[]) =>
    all
      .filter((one) => textsOf(one).some((text) => text.toLowerCase().includes(query)))
      .slice(0, MOST_PER_SECTION);

  const foundCases = firstWith(cases, (one) => [one.caseNo, one.title, one.investigator]).map((one) => ({
    icon: 'briefcase',
    title: joined(one.caseNo, one.title),
    detail: joined(one.status, one.investigator),
    action: { kind: 'open-case', caseId: one.id } as const,
  }));
  if (!query) {
    return [
      { label: 'Cases', items: foundCases },
      { label: 'Quick Actions', items: QUICK_ACTIONS },
    ];
  }

  const foundEvidence = firstWith(bundle?.evidence, (one) => [
    getEvidenceCode(one),
    one.storedName,
    one.originalName,
    one.docType,
  ]).map((one) => ({
    icon: 'file',
    title: joined(getEvidenceCode(one), one.storedName || one.originalName || 'Evidence item'),
    detail: one.docType,
    action: showView('intake'),
  }));
  const foundTasks = firstWith(bundle?.tasks, (one) => [one.title]).map((one) => ({
    icon: 'check',
    title: one.title,
    detail: one.completedAt ? 'Completed' : one.dueDate ? `Due ${one.dueDate.slice(0, 10)}` : 'Open',
    action: { kind: 'show-tasks' } as const,
  }));
  return [
    { label: 'Cases', items: foundCases },
    { label: 'Evidence', items: foundEvidence },
    { label: 'Tasks', items: foundTasks },
  ];
}

const joined = (...parts: readonly string[]): string => parts.filter(Boolean).join(' - ');
