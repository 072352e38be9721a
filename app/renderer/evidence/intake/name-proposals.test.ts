/*
 * Checks how name proposals avoid each other, first for one file and then for a whole list. The
 * same evidence array and draft map are extended between the two steps.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { IntakeConfig } from '../../../src/shared/evidence/proposed-name.ts';
import { DEFAULT_FILE_NAMING_SETTINGS } from '../../../src/shared/settings/file-naming.ts';
import { createNameProposals } from './name-proposals.ts';

const NO_TEXTS = {
  location: '',
  caseFolder: '',
  time: '',
  docType: '',
  initials: '',
  priority: '',
  classification: '',
};
const form: IntakeConfig = {
  ...NO_TEXTS,
  desc: 'Scene',
  date: '2026-02-03',
  includeTime: false,
  autoSequence: true,
  autoFolders: true,
};

const item = (
  id: number,
  storedName: string,
  { lockedAt = null, unlockedAt = null }: { lockedAt?: string | null; unlockedAt?: string | null } = {},
) => ({
  id,
  originalName: `clip ${id}.mp4`,
  storedName,
  lockedAt,
  unlockedAt,
  eventAt: '2026-01-01T12:00',
  createdAt: null,
  docType: '',
  priorityTag: '',
  classificationCode: '',
  namingLocationCode: '',
});

test('equal proposals are numbered past the names of other files, but not past their own', () => {
  const selected = item(2, '20260203_Scene_001.mp4');
  const evidence = [
    item(1, 'a.mp4'),
    selected,
    item(3, '20260203_scene.MP4', { lockedAt: '2026' }),
    item(4, 'b.mp4'),
  ];
  const drafts = new Map([1, 2].map((id) => [id, id === 1 ? { ...form, desc: 'Gate' } : form]));
  // Builds the proposals anew on each call, since they keep the reserved names from their first
  // use and would miss items added later.
  const propose = () =>
    createNameProposals({
      evidence,
      caseNo: '',
      naming: DEFAULT_FILE_NAMING_SETTINGS,
      form,
      formItemId: 2,
      drafts,
      keepsName: ({ unlockedAt }) => unlockedAt !== null,
    });
  // Item 3 holds the plain name, as case is ignored, so the proposal moves on to _001. That is
  // item 2's own stored name, which doesn't count against it.
  assert.equal(propose().nameOf(selected), '20260203_Scene_001.mp4');

  // Items 1 and 4 now both propose the Gate name: the first in the list keeps it plain, the second
  // gets _001.
  drafts.set(4, { ...form, desc: 'Gate' });
  // Item 5 has no draft and is named from its own date and original name; item 6 was unlocked
  // before, so it keeps its stored name.
  evidence.push(item(5, 'c.mp4'), item(6, '20250101_Yard_EVD.mp4', { unlockedAt: '2026' }));
  assert.deepEqual(evidence.map(propose().namesIn(evidence)), [
    '20260203_Gate.mp4',
    '20260203_Scene_001.mp4',
    '20260203_scene.MP4',
    '20260203_Gate_001.mp4',
    '20260101_clip 5.mp4',
    '20250101_Yard_EVD.mp4',
  ]);
});
