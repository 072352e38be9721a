/*
 * Translates the free text stored for statuses, priorities, severities and tasks into the labels
 * and style classes that the page uses. Each lookup ignores case and has a fallback, so unexpected
 * text still gets a look. Statuses are matched as whole words through a table, while the chip
 * classes only search for a part of the text.
 */
import type { CaseBundleCase, CaseTask } from '../../src/shared/cases/case-bundle.ts';
import { make } from '../page/elements.ts';

/** The known statuses, in display order. A stored status is free text. */
export const CASE_STATUSES = ['Intake', 'Active', 'In Review', 'Legal Hold', 'Closed', 'Archived'] as const;
export type CaseStatus = (typeof CASE_STATUSES)[number];

/**
 * The keys must be in lower case and without outer spaces, as the lookup prepares the text that
 * way.
 */
const STATUS_WORDS: Readonly<Record<string, CaseStatus>> = {
  '': 'Active',
  active: 'Active',
  review: 'In Review',
  'in review': 'In Review',
  'under review': 'In Review',
  hold: 'Legal Hold',
  'on hold': 'Legal Hold',
  'legal hold': 'Legal Hold',
  intake: 'Intake',
  close: 'Closed',
  closed: 'Closed',
  archived: 'Archived',
};

/** Returns the standard label for a stored status; an unknown status is returned as it is. */
export function normalizeCaseStatusLabel(status: string): string {
  const text = status.trim();
  return STATUS_WORDS[text.toLowerCase()] ?? text;
}

/** The `archived` flag overrides the stored status. */
export const statusOf = ({ archived, status }: Pick<CaseBundleCase, 'archived' | 'status'>): string =>
  archived ? 'Archived' : normalizeCaseStatusLabel(status);

/**
 * The order of `words` decides, not their order in the text: a priority of "low to high" gives
 * "high", because that is listed before "low".
 */
const firstIn = <Word extends string>(text: string, words: readonly Word[]): Word | undefined =>
  words.find((word) => text.toLowerCase().includes(word));

/**
 * Closed, Archived and unknown labels share the closed look.
 */
export const statusChipClass = (status: string): string =>
  `status-${firstIn(status, ['active', 'review', 'hold', 'intake']) ?? 'closed'}`;

export function priorityChip(priority: string): { readonly cls: string; readonly label: string } {
  const cls = firstIn(priority, ['crit', 'high', 'low']) ?? 'med';
  return { cls, label: cls.toUpperCase() };
}

export const priorityChipClass = (priority: string): string => `priority-${priorityChip(priority).cls}`;

/**
 * Each key is the start of a stored severity, and its value is the class: "crit" and "Critical"
 * both give "critical".
 */
const SEVERITIES = { crit: 'critical', high: 'high', med: 'med', low: 'low' } as const;

export function severityBadge(severity: string): { readonly cls: string; readonly label: string } {
  const text = severity.trim().toLowerCase();
  const known = Object.entries(SEVERITIES).find(([start]) => text.startsWith(start))?.[1];
  // Empty text gives the label "MED". Unknown text such as "odd" gets the medium look but keeps
  // its own label, "ODD".
  return { cls: known ?? 'med', label: (known ?? (text || 'med')).toUpperCase() };
}

const DONE_STATUSES: ReadonlySet<string> = new Set(['done', 'completed', 'complete', 'closed', 'resolved']);

/**
 * Either sign is enough: a completion time, or a status that means done.
 */
export const isTaskOpen = ({ completedAt, status }: Pick<CaseTask, 'completedAt' | 'status'>): boolean =>
  !completedAt && !DONE_STATUSES.has(status.trim().toLowerCase());

/** A status as tables and lists show it: a dot and the label. */
export const statusBadge = (status: string): HTMLElement =>
  make('span', { class: `chip ${statusChipClass(status)}` }, make('span', { class: 'dot' }), status);
