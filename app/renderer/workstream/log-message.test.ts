/*
 * Pins the wording of log rows with tables that pair a row with its expected text. The small
 * builders produce rows with JSON metadata, as the functions under test expect them. The second
 * test feeds the display message into the detail line, because that line depends on whether the
 * message was rewritten.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { getLogDisplayMessage, getLogSecondaryDetail } from './log-message.ts';

const row = (category: string, message: string, meta: unknown) => ({
  category,
  message,
  meta_json: JSON.stringify(meta),
});
const change = (field: string, before: unknown, after: unknown) => ({ field, before, after });
const caseUpdate = (...changes: unknown[]) => row('Case', 'Case updated', { changes });
/**
 * The category is deliberately not "Settings", so these rows are recognized by their message
 * alone.
 */
const setting = (meta: object) => row('Trace', 'settings:set mutation processed', meta);

test('case updates and setting changes are rewritten; other messages stay', () => {
  // Some cases turn on counting. The null behind three real changes still counts, hence "+1 more".
  // In `case_numbering` the blank suffix is removed before three members are taken, so `digits` is
  // still shown and `next` is not. An empty `secondaryInvestigator` is listed because its key is
  // present. Broken metadata leaves the stored message.
  const cases = [
    [caseUpdate(change('status', 'Open', ' ')), 'Case status changed from Open to blank'],
    [caseUpdate(change('title', 'Old', 'x'.repeat(60))), `Case title changed: ${'x'.repeat(45)}...`],
    [caseUpdate(change('title', 'Old', 'a\u202etxt')), 'Case title changed: a[U+202E]txt'],
    [caseUpdate(change('vehicles_json', [], [{ plate: 'A1' }])), 'Case vehicles updated'],
    [
      caseUpdate(
        change('status', 'Open', 'Closed'),
        change('description', 'a', 'b'),
        change('investigator', null, 'Ana'),
        null,
      ),
      'Case updated: status from Open to Closed; description; lead investigator set to Ana +1 more',
    ],
    [
      row('Case', 'case updated', { secondaryInvestigator: '', refs: { police: '1' } }),
      'Case updated: investigator, police ref',
    ],
    [{ ...caseUpdate(), meta_json: '{broken' }, 'Case updated'],
    [
      setting({
        ok: false,
        key: 'case_numbering',
        value: { prefix: 'CASE', suffix: ' ', yearFormat: 'YYYY', digits: 4, next: 1 },
      }),
      'Setting update failed: case numbering (prefix=CASE, yearFormat=YYYY, digits=4)',
    ],
    [setting({ canceled: true, key: 'users', value: ['Ana'] }), 'Setting update canceled: users (1 item)'],
    [setting({ key: 'theme', value: false }), 'Setting updated: theme (disabled)'],
    [
      row('Settings', 'Setting changed: retention', {
        key: 'retention',
        newValue: { closed_to_archive_days: null, archived_to_purge_days: 365 },
        ok: true,
      }),
      'Setting updated: retention (archived to purge days=365)',
    ],
    [row('Evidence', ' File added ', { key: 'theme' }), 'File added'],
  ] as const;
  for (const [log, message] of cases) assert.equal(getLogDisplayMessage(log), message);
});

test('the detail line keeps what the message leaves out', () => {
  // Of the seven task changes, the structured `orgs_json` is removed first, which leaves six. The
  // first five hold `hours`, three nulls and one empty record; the nulls are skipped, so two are
  // worded, and the sixth gives "+1 more".
  const cases = [
    [
      row('Settings', 'Setting changed: case_numbering', { key: 'case_numbering' }),
      'Raw: Setting changed: case_numbering - Key: case numbering',
    ],
    [
      row('Task', 'Task updated', {
        changes: [
          change('hours', 0, null),
          change('orgs_json', '[]', '[{"name":"A"}]'),
          null,
          {},
          null,
          null,
          {},
        ],
      }),
      'hours from 0 to - - ? from - to - +1 more',
    ],
    [row('Task', 'Task added', null), ''],
  ] as const;
  for (const [log, detail] of cases)
    assert.equal(getLogSecondaryDetail(log, getLogDisplayMessage(log)), detail);
});
