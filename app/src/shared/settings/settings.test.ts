/*
 * Feeds stored values, many of them incomplete or malformed, to the functions that normalise
 * settings and preferences. Most tests are tables whose rows pair an input with what must come
 * out, and no row depends on another. Where a row lists only some members, the comparison either
 * fills in the defaults or ignores the others.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { DEFAULT_CASE_NUMBERING_SETTINGS, normalizeCaseNumberingSettings } from './case-numbering.ts';
import { DEFAULT_FILE_NAMING_SETTINGS, normalizeFileNamingSettings } from './file-naming.ts';
import { normalizeStorageRules, parseMaxFileSizeToBytes } from './storage-settings.ts';
import { normalizeUpdateSettings } from './update-settings.ts';
import { buildUserPrefStorageKey, normalizeUserPrefValue } from './user-preferences.ts';

// Units count in steps of 1024, in any letter case, and a number without a unit is bytes. Negative
// sizes and decimal commas can't be read and give the default of 25 × 1024³ bytes, whereas "0 MB"
// is a real limit of 0.
test('a size limit is read as people write it', () => {
  const rows: [size: unknown, bytes: number][] = [
    ['', 26_843_545_600],
    ['abc', 26_843_545_600],
    ['-5 MB', 26_843_545_600],
    ['1,5 GB', 26_843_545_600],
    ['Unlimited', Number.POSITIVE_INFINITY],
    ['10mb', 10_485_760],
    [' 1.5 GB ', 1_610_612_736],
    ['1 TB', 1024 ** 4],
    [500, 500],
    ['0 MB', 0],
  ];
  // The size serves as the message, so a failure names its row.
  for (const [size, bytes] of rows) assert.equal(parseMaxFileSizeToBytes(size), bytes, String(size));
});

// The number in `maxFileSizeMb` counts only when `maxFileSize` is blank: 500 gives "500 MB", while
// "2 GB" keeps its unit.
test('the storage rules survive older and broken records', () => {
  const rows: [stored: unknown, expected: Partial<ReturnType<typeof normalizeStorageRules>>][] = [
    [null, { maxFileSize: '25 GB', checksumAlgo: 'SHA-256', includeManifest: true, autoArchive: false }],
    [{ maxFileSize: ' 10 GB ', checksumAlgo: 'MD5', autoManifest: false }, { maxFileSize: '10 GB' }],
    [{ autoManifest: false }, { includeManifest: false }],
    [{ maxFileSize: '', maxFileSizeMb: 500 }, { maxFileSize: '500 MB' }],
    [{ maxFileSize: '', maxFileSizeMb: '2 GB' }, { maxFileSize: '2 GB' }],
    [{ checksumAlgo: 'MD5' }, { checksumAlgo: 'SHA-256' }],
  ];
  for (const [stored, expected] of rows) {
    const rules = normalizeStorageRules(stored);
    // Laying the expected members over the rules must change nothing. Members that a row doesn't
    // list are not compared.
    assert.deepEqual({ ...rules, ...expected }, rules);
  }
});

// An empty separator is kept, while null and "/" give the default "-". Zero digits give the
// default 4, but -3 is a number and is raised to 1. "yy" in lower case isn't recognised, although
// "NONE" is.
test('case numbering keeps to what a case number can hold', () => {
  const rows: [stored: unknown, expected: object][] = [
    [undefined, {}],
    [
      { prefix: 'ab-12 cd', yearFormat: 'NONE', separator: '' },
      { prefix: 'AB12CD', yearFormat: 'none', separator: '' },
    ],
    [{ prefix: '!!!', yearFormat: 'yy', separator: '--' }, {}],
    [
      { prefix: 'ABCDEFGHIJKL', yearFormat: ' YY ' },
      { prefix: 'ABCDEFGHIJ', yearFormat: 'YY' },
    ],
    [{ digits: 0, nextSeq: '12.7x' }, { nextSeq: 12 }],
    [{ digits: -3, separator: null, resetOnYear: 0 }, { digits: 1 }],
    [{ resetOnYear: false }, { resetOnYear: false }],
    [{ separator: '/' }, {}],
    [{ separator: ' ' }, { separator: ' ' }],
  ];
  for (const [stored, expected] of rows) {
    const numbering = normalizeCaseNumberingSettings(stored);
    // An empty `expected` therefore means that the defaults come out whole.
    assert.deepEqual(numbering, { ...DEFAULT_CASE_NUMBERING_SETTINGS, ...expected });
  }
});

test('file naming always places every part once', () => {
  // The parts that the stored order below doesn't name, in their default order.
  const rest = ['date', 'time', 'description', 'priority', 'classification', 'initials'];
  const rows: [stored: unknown, expected: object][] = [
    [null, {}],
    [
      { templateOrder: ['Case', 'loc', 'case_no', 'bogus', 'constructor'] },
      { templateOrder: ['case', 'location', ...rest] },
    ],
    [{ separator: '', dateFormat: 'yyyymmdd', defaultInitials: ' ab ' }, { defaultInitials: 'AB' }],
    [
      { separator: '--', dateFormat: 'YYYY-MM-DD' },
      { separator: '-', dateFormat: 'YYYY-MM-DD' },
    ],
    [
      { lockAfterIntake: false, addedLater: 1 },
      { lockAfterIntake: false, addedLater: 1 },
    ],
  ];
  for (const [stored, expected] of rows) {
    assert.deepEqual(normalizeFileNamingSettings(stored), { ...DEFAULT_FILE_NAMING_SETTINGS, ...expected });
  }
});

// The text "0" must become the number 0 and not null, since zero is a value of its own, whereas
// "x" gives null. A stored 0 doesn't turn `autoCheck` off.
test('update settings are whole whatever was stored', () => {
  const stored = {
    channel: ' Beta ',
    lastCheckedAt: '',
    lastStartCode: '0',
    lastRawStatus: 'x',
    autoCheck: 0,
  };
  const settings = normalizeUpdateSettings(stored, () => null);
  const { channel, lastCheckedAt, lastStartCode, lastRawStatus, autoCheck, lastResultState } = settings;
  assert.deepEqual(
    [channel, lastCheckedAt, lastStartCode, lastRawStatus, autoCheck, lastResultState],
    ['beta', null, 0, null, true, 'idle'],
  );
});

// A blank user name gives an empty key. A known preference with an unusable value gives null, an
// unknown one undefined; the strict comparison tells these apart, as it does false and the empty
// text.
test('a preference has a row and a value of its own', () => {
  assert.equal(buildUserPrefStorageKey(' analyst1 ', 'theme'), 'user_pref::analyst1::theme');
  assert.equal(buildUserPrefStorageKey(' ', 'theme'), '');
  const rows: [key: string, value: unknown, expected: unknown][] = [
    ['theme', ' Dark', 'dark'],
    ['theme', 'blue', null],
    ['current_user', ' ', ''],
    ['compact_cases', 0, false],
    ['retention', 30, undefined],
  ];
  for (const [key, value, expected] of rows) assert.equal(normalizeUserPrefValue(key, value), expected);
});
