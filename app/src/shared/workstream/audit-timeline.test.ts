/*
 * Checks `auditTimelineTypeOf` against a table of rows in which rule order, trimming, letter case
 * or word ends decide the type.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { type AuditTimelineType, auditTimelineTypeOf } from './audit-timeline.ts';

test('every audit row has one type', () => {
  // "Finding updated_" misses its rule because `_` is a word character, so `\b` fails and the
  // level decides. In "Signed in\ntask", `.` stops at the first line break, so "task" isn't found.
  const rows: [level: string, category: string, message: string, type: AuditTimelineType][] = [
    ['Info', 'Manual', 'Task added', 'manual'],
    ['Info', 'Comment', '', 'comments'],
    ['Audit', 'Evidence export', '', 'packages'],
    ['Audit', 'Custody', '', 'evidence'],
    ['Audit', 'Workstream', 'Task added: Call', 'tasks'],
    ['Audit', ' WORKSTREAM\u00a0', ' finding updated', 'findings'],
    ['Audit', 'Workstream', 'Finding updated_', 'audit'],
    ['Info', 'Workstream', 'Package created', 'general'],
    ['Info', '', 'Package created: 1', 'packages'],
    ['Info', '', 'Hash mismatch', 'evidence'],
    ['AUDIT', 'Case', 'Comment added', 'audit'],
    ['Info', 'Authentication', 'Signed in\ntask', 'general'],
  ];
  for (const [level, category, message, type] of rows) {
    assert.equal(auditTimelineTypeOf(level, category, message), type, `${category}: ${message}`);
  }
});
