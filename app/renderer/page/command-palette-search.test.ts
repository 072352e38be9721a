/*
 * Runs the palette search over a small fixed state and compares the titles, details and actions of
 * what it finds. The sections are flattened, so the expected lists also fix the order of cases,
 * evidence, tasks and quick actions.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import type { CaseSummary } from '../../src/shared/cases/case-summary.ts';
import { searchPalette } from './command-palette-search.ts';

const aCase = (id: number, title: string, investigator = ''): CaseSummary =>
  ({ id, caseNo: `CASE-${id}`, title, status: 'Active', investigator }) as CaseSummary;

/**
 * Seven cases exceed the five that a section may show. The second has no title, and its
 * investigator's name is spelled with a combining mark; evidence 13 has neither names nor a type,
 * which leads to the fallback title.
 */
const state = {
  cases: [
    aCase(1, 'Fraud', 'Ada'),
    aCase(2, '', 'Zoe\u0308'),
    ...[3, 4, 5, 6, 7].map((id) => aCase(id, 'Tailgating')),
  ],
  bundle: {
    case: { id: 1, caseNo: 'CASE-1' },
    evidence: [
      { id: 12, storedName: 'cam-3.mp4', originalName: 'a.mp4', docType: 'Video' },
      { id: 13, storedName: '', originalName: '', docType: '' },
    ],
    tasks: [
      { title: 'Call the bank', completedAt: null, dueDate: '2026-03-05T12:00:00.000Z' },
      { title: 'Write to the bank', completedAt: '2026-03-01', dueDate: '2026-03-05' },
      { title: 'Ask the bank', completedAt: null, dueDate: '' },
    ],
  } as unknown as CaseBundle,
};

test('the search finds what the user may mean', () => {
  // A blank search gives the first five cases and the quick actions. "settings" finds nothing,
  // because quick actions are not searched.
  for (const [typed, found] of [
    [
      ' ',
      [
        ...['CASE-1 - Fraud | Active - Ada', 'CASE-2 | Active - Zoe\u0308'],
        ...[3, 4, 5].map((id) => `CASE-${id} - Tailgating | Active`),
        'New Case | Create a new investigation case',
        'Dashboard | Go to dashboard',
        'Reports | Open reports view',
        'Settings | Open application settings',
      ],
    ],
    ['ADA', ['CASE-1 - Fraud | Active - Ada']],
    ['ZOË', ['CASE-2 | Active - Zoe\u0308']],
    ['ev-0012', ['EV-0012 - cam-3.mp4 | Video']],
    ['EV-0013', ['EV-0013 - Evidence item | ']],
    ['bank', ['Call the bank | Due 2026-03-05', 'Write to the bank | Completed', 'Ask the bank | Open']],
    ['settings', []],
  ] as const) {
    const items = searchPalette(typed, state).flatMap((section) => section.items);
    assert.deepEqual(
      items.map(({ title, detail }) => `${title} | ${detail}`),
      found,
      typed,
    );
  }
  // "ev" would match the evidence codes of an open case; without one there are no rows to search.
  assert.deepEqual(
    searchPalette('ev', { ...state, bundle: null }).flatMap(({ items }) => items),
    [],
  );
});

test('a found item opens itself, not the one that was selected last', () => {
  const [item] = searchPalette('cam-3', state).flatMap(({ items }) => items);
  // Both ids come from the found row and its case, so opening the item needs no selection.
  assert.deepEqual(item?.action, { kind: 'open-evidence', caseId: 1, evidenceId: 12 });
});
