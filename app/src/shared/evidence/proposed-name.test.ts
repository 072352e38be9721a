/*
 * Checks the names proposed for files already in a case, and the date and initials helpers behind
 * them. Most tests go through one helper, which lays a row's changes over a fixed form and a fixed
 * item, builds the name and leaves the comparison to the test. Form and item differ in type,
 * priority, date and time, so the resulting name shows which of them supplied each value.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { initialsInNames, qelFormatFileNamingDateToken } from './name-template.ts';
import { buildTemplatedName, type IntakeConfig, qelGetMergedFileNamingSettings } from './proposed-name.ts';

const FORM: IntakeConfig = {
  location: 'HO',
  caseFolder: 'C-1',
  desc: 'North Gate',
  date: '2026-02-03',
  time: '1116',
  docType: 'EVD',
  priority: '',
  classification: '',
  initials: '',
  includeTime: true,
  autoSequence: false,
  autoFolders: true,
};

interface Given extends Partial<IntakeConfig> {
  readonly source?: string;
  readonly stored?: string;
  readonly saved?: object;
  readonly useFormDesc?: boolean;
  readonly reserved?: RegExp;
  readonly eventAt?: string;
}

const JOINED = { joinLocationCase: true, separator: '.', dateFormat: 'DDMMYYYY' };
/**
 * Built from local fields, so the item's own date and time read 20251221 and 0805 in whatever time
 * zone the tests run.
 */
const EVENT_AT = new Date(2025, 11, 21, 8, 5).toISOString();

const propose = ({
  source = 'clip.MP4',
  stored = '',
  saved,
  useFormDesc = true,
  reserved,
  eventAt = EVENT_AT,
  ...form
}: Given) =>
  buildTemplatedName({
    evidence: {
      originalName: source,
      storedName: stored,
      eventAt,
      createdAt: null,
      docType: 'IMG',
      priorityTag: 'LOW',
      classificationCode: '',
      namingLocationCode: 'HO',
    },
    caseNo: 'C-1',
    cfg: { ...FORM, ...form },
    useFormDesc,
    naming: qelGetMergedFileNamingSettings({ file_naming: saved }),
    // Without a pattern no name counts as taken.
    isReserved: (name) => reserved?.test(name) ?? false,
  });

test('a proposed name follows the saved template and the form', () => {
  const joined = { joinLocationCase: true };
  // The time "930" is not accepted and gives way to the item's 0805, while "9:30" becomes 0930. A
  // description of "***" is cleaned to nothing and drops out, whereas an empty one is replaced by
  // the file's stem. Numbering follows the form's switch, not the saved one, and returns the plain
  // name when every number is taken.
  const cases: readonly [Given, string][] = [
    [
      { priority: 'CRIT', classification: 'CONF', initials: ' x.y ' },
      'HO_C-1_20260203_1116_North Gate_EVD_CRIT_CONF_x_y.mp4',
    ],
    [{ saved: joined }, 'HOC-1_20260203_1116_North Gate_EVD.mp4'],
    [
      { saved: { ...joined, templateOrder: ['case', 'pri', 'loc'] } },
      'C-1HO_20260203_1116_North Gate_EVD.mp4',
    ],
    [{ saved: { ...joined, templateOrder: ['Date'] }, location: '' }, '20260203_C-1_1116_North Gate_EVD.mp4'],
    [{ saved: { separator: '--', dateFormat: 'DDMMYYYY' } }, 'HO-C-1-03022026-1116-North Gate-EVD.mp4'],
    [{ includeTime: false, desc: '***' }, 'HO_C-1_20260203_EVD.mp4'],
    [{ time: '930' }, 'HO_C-1_20260203_0805_North Gate_EVD.mp4'],
    [{ time: '9:30', desc: '', source: 'Café.jpg' }, 'HO_C-1_20260203_0930_Cafe_EVD.jpg'],
    [{ useFormDesc: false, source: 'archive.tar.gz' }, 'HO_C-1_20251221_0805_archive tar_IMG_LOW.gz'],
    [{ desc: '', source: '.gitignore' }, 'HO_C-1_20260203_1116_Description_EVD.gitignore'],
    [{ desc: '', source: 'README' }, 'HO_C-1_20260203_1116_README_EVD.dat'],
    [{ source: 'скан.док' }, 'HO_C-1_20260203_1116_North Gate_EVD.dat'],
    [{ autoSequence: true, reserved: /evd(_001)?\.mp4/ }, 'HO_C-1_20260203_1116_North Gate_EVD_002.mp4'],
    [{ autoSequence: true, reserved: /./ }, 'HO_C-1_20260203_1116_North Gate_EVD.mp4'],
    [{ saved: { autoSequence: true }, reserved: /evd\./ }, 'HO_C-1_20260203_1116_North Gate_EVD.mp4'],
  ];
  for (const [given, name] of cases) assert.equal(propose(given), name);
});

test('a file keeps the date, time and description that stand in its name', () => {
  // The name expected when the stored one can't be read: wrong date format, a day that doesn't
  // exist such as 31 February, or missing parts. Date and time then come from the event and the
  // description from the original name.
  const ownDate = 'HO_C-1_20251221_0805_clip_IMG_LOW.mp4';
  const cases: readonly [stored: string, form?: Given, expected?: string][] = [
    ['HO_C-1_20240305_0930_North Gate_IMG_LOW.mp4'],
    ['HO_C-1_20240305_0930_PXL_20230101_1010_IMG_LOW_AL.mp4', { initials: 'AL' }],
    ['HOC-1.05032024.North Gate.IMG.LOW.mp4', { includeTime: false, saved: JOINED }],
    ['HO_C-1_20240305_0930_North Gate_IMG_LOW_1.mp4', {}, 'HO_C-1_20240305_0930_North Gate_IMG_LOW.mp4'],
    ['HO_C-1_05032024_0930_North Gate_IMG_LOW.mp4', {}, ownDate],
    ['HO_C-1_20240231_0930_North Gate_IMG_LOW.mp4', {}, ownDate],
    ['20240305_0930.mp4', {}, ownDate],
  ];
  // A row without an expected name must come back unchanged.
  for (const [stored, form, expected = stored] of cases) {
    assert.equal(propose({ stored, useFormDesc: false, ...form }), expected);
  }
});

test('an event keeps the day and the time that were typed', (t) => {
  const { TZ } = process.env;
  t.after(() => {
    // Assigning undefined would store the text "undefined", so a variable that was unset has to be
    // deleted.
    if (TZ === undefined) delete process.env.TZ;
    else process.env.TZ = TZ;
  });
  // A zone behind UTC exposes a date read as UTC midnight: 2025-12-21 would turn into the evening
  // of the 20th.
  process.env.TZ = 'America/New_York';
  for (const [eventAt, named] of [
    ['2025-12-21', '20251221_0000'],
    ['2026-03-08T02:30', '20260308_0230'], // Clocks skip this hour.
  ] as const) {
    assert.equal(propose({ useFormDesc: false, eventAt }), `HO_C-1_${named}_clip_IMG_LOW.mp4`);
  }
});

test('a date token is the local day; an unreadable date gives today', (t) => {
  // The clock stands still a minute before local midnight, when zones behind UTC already have the
  // next UTC day.
  t.mock.timers.enable({ apis: ['Date'], now: new Date(2026, 6, 9, 23, 59) });
  // February 2026 has 28 days, so the 31st rolls over to 3 March instead of counting as
  // unreadable.
  const days = { '20260203': '2026-02-03', '2026-02-31': '2026-03-03', '': '2026-07-09', x: '2026-07-09' };
  for (const [text, day] of Object.entries(days)) {
    assert.equal(qelFormatFileNamingDateToken(text, 'YYYY-MM-DD'), day);
  }
});

test('a file bears the initials of whoever takes it in', () => {
  // Cyrillic initials leave nothing in ASCII, so the default replaces them. An empty default
  // switches initials off even for a usable name.
  const rows: [defaultInitials: string, displayName: string, expected: string][] = [
    ['MK', 'Jonas Ödegaard', 'JO'],
    ['MK', 'Ада Лавлейс', 'MK'],
    ['MK', '', 'MK'],
    ['', 'Jonas Ödegaard', ''],
  ];
  for (const [defaultInitials, displayName, expected] of rows) {
    assert.equal(initialsInNames(defaultInitials, displayName), expected);
  }
});
