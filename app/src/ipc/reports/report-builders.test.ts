/*
 * Checks what the audit and manifest builders print from plain rows and objects. The first tests
 * call the redaction and wording functions directly, with tables of inputs and expected results.
 * The later ones build a whole HTML document or SVG drawing. Where the words matter, they flatten
 * the document with textOf and compare the text that is left, so styling can change freely but
 * wording, order and counts can't. Times that decide a local day come from localTime, which keeps
 * the expectations the same in whatever time zone the tests run.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { Html } from '../../shared/reports/html.ts';
import { buildAuditLogPdfHtml } from './audit-log-pdf-builder.ts';
import { sanitizeAuditMetaJson } from './audit-redaction.ts';
import { summarizeAuditMetadata, wordAuditMessage, wordAuditSummary } from './audit-summary.ts';
import { buildAuditTimelineData } from './audit-timeline-data.ts';
import { buildAuditTimelineHtml } from './audit-timeline-pdf-builder.ts';
import { buildManifestPdfHtml } from './manifest-pdf-builder.ts';
import { buildTimelineSvg } from './timeline-svg.ts';

/**
 * The first replacement is greedy and drops everything up to the last "<body", styles included. It
 * leaves a "<" behind so that the attributes of the body tag are then removed as a tag. Entities
 * are not decoded, so an escaped ">" still reads "&gt;" in the expectations.
 */
const textOf = (document: string | Html): string =>
  String(document)
    .replace(/^.*<body/s, '<')
    .replace(/<[^>]*>/g, ' ')
    .replace(/\s+/g, ' ')
    .trim();
/**
 * The month index 2 is March. The date is built from local parts and only then turned into UTC, so
 * day 5 at 00:01 is just after local midnight on every machine, even where the UTC date differs.
 */
const localTime = (day: number, hour = 12, minute = 0) => new Date(2024, 2, day, hour, minute).toISOString();

test('exported metadata holds no absolute path', () => {
  const omitted = '[absolute path omitted]';
  // Values with slashes or colons that resemble paths but must come back unchanged. In the last
  // one the backslash and n are two characters inside JSON text, so "Open:" followed by them looks
  // like a drive letter n with a path unless the JSON is parsed first.
  const harmless = [
    ...['and/or', '05/03/2024', 'Room 4/B', 'a / b', 'и/или', 'Café/Bar', 7, null],
    ...['Mr./Mrs. Smith', '24./25. December', '3,-/day', '3,–/Tag', '(01)/555', '[x]/[y]', 'Yes!/No!'],
    ...['Really?/No', '50%/50%', '°C/°F', '€/day', '5′/6′', 'C++/C#', 'Kevlar®/Nomex®'],
    ...['"Yes"/"No"', '„Ja“/„Nein“', '»Ja«/»Nein«', "the Smiths'/Joneses' car", 'Open:\nMonday 9/17'],
    '[{"name":"Bank","notes":"Open:\\nMonday"}]',
  ];
  // Each pair is an input and its expected value. A string that is a path as a whole shrinks to
  // its last segment, so "/home/ana/b/" gives "b" and a bare root gives an empty string. A path
  // inside a sentence replaces the whole sentence with the marker, since its end can't be told
  // from the words after it. JSON held in a string is redacted value by value. Keys are redacted
  // too, and a second one gets a number so that it doesn't overwrite the first.
  for (const [given, expected] of [
    [
      ['C:\\Users\\ana\\a.jpg', '/home/ana/b/', '\\\\nas\\c.jpg', 'D:\\', '//'],
      ['a.jpg', 'b', 'c.jpg', '', ''],
    ],
    [
      ['from \\\\nas\\share', 'see C:/x', 'at /etc/x', 'file:///x'],
      [omitted, omitted, omitted, omitted],
    ],
    [
      [
        '"/home/ana"',
        "path='/home/ana'",
        '(/home/ana)',
        '“/home/ana”',
        '„/home/ana“',
        '`/home/ana`',
        'a,/home/ana',
      ],
      Array(7).fill(omitted),
    ],
    [
      [
        'see\n/home/ana',
        'see\nC:\\Users',
        'see\n\\\\nas\\share',
        'see:/home/ana',
        '["C:\\Users"]',
        '…/home/ana',
        'http:/home/ana',
        'http:/…/home/ana',
      ],
      Array(8).fill(omitted),
    ],
    [
      ['[{"name":"Bank","notes":"Seen\\n/home/ana","files":["/home/ana/a.txt"]}]'],
      [`[{"name":"Bank","notes":"${omitted}","files":["a.txt"]}]`],
    ],
    [
      { notes: '/home/ana was wiped and/or sold', title: '/home/ana/a.txt', file: '/home/ana/a b.txt' },
      { notes: omitted, title: 'a.txt', file: 'a b.txt' },
    ],
    [
      { field: 'description', before: 'D:\\Photos and/or films', after: 'Photos and/or films' },
      { field: 'description', before: omitted, after: 'Photos and/or films' },
    ],
    [harmless, harmless],
    [
      [
        'see https://shop.example/a/b?c=/d.',
        'https://a.example C:\\b',
        'http://a.example/?p=C:\\b',
        'http://a.example,/etc/x',
      ],
      ['see https://shop.example/a/b?c=/d.', omitted, omitted, omitted],
    ],
    [
      { '/a': { b: '/c/d' }, 'C:\\a': 2 },
      { '[absolute path omitted key]': { b: 'd' }, '[absolute path omitted key] 2': 2 },
    ],
    [undefined, null],
    ['', { unavailable: 'Metadata could not be safely parsed for export.' }],
  ]) {
    // The result is JSON text, so the order of keys counts as well. Undefined input is exported as
    // null, while an empty string yields the object that says the metadata is unavailable.
    assert.equal(sanitizeAuditMetaJson(given), JSON.stringify(expected));
  }
});

/**
 * 64 hexadecimal digits, the length of a SHA-256 digest.
 */
const HASH = 'a1'.repeat(32);

/** Of a vehicle list, as the log holds it. */
const van = { _qelEntityId: 'v', make: 'Ford', plate: 'A 1' };
/**
 * Names its size and hash differently from the photo objects with sizeBytes and sha256 in the
 * table below, yet both forms must print alike.
 */
const PHOTO = { originalName: 'old.jpg', originalSize: 5, originalHash: HASH };

// Long input is cut at several levels. A reason may fill 240 characters, so 241 become 237 and
// three dots. In the camera case a cut at 237 would split the two code units of the emoji, so the
// cut falls at 236. Of 50 long changes 38 are printed and 12 counted, and of 200 added vehicles
// 101 are printed and 99 counted. Two long texts that differ only at the end keep 40 characters of
// what they share, so that the difference stays visible.
test("a row's metadata is summarised in some redacted lines", () => {
  // Bare ids such as personId are printed only when nothing else is left to say, and apiToken is
  // left out. An emptied field in a patch is mentioned only if it is also listed as cleared.
  // Stored file names lose their prefix and number, so photo_1798452613343_door.jpg prints as
  // door.jpg. A fileCount above the number of names becomes a remainder: 47 files with 2 names
  // give "and 45 more". Coordinates shrink to the word "position" unless the item was drawn on the
  // map.
  for (const [meta, expected] of [
    [{ summary: ' ', note: ' two \n words ', fileName: 'a' }, 'two words'],
    // What the application has worded reads from the left, whoever it begins with.
    [{ summary: 'محمد threatened Sara' }, '\u200eمحمد threatened Sara'],
    [{ summary: 'محمد (no. 2) знает أحمد' }, '\u200eمحمد (no. 2) знает أحمد'],
    [{ reason: 'محمد said so' }, 'محمد said so'],
    [{ reason: 'x'.repeat(241) }, `${'x'.repeat(237)}...`],
    [{ reason: `${'x'.repeat(236)}📷long` }, `${'x'.repeat(236)}...`],
    [{ changes: [{ field: 'ref', before: 'PR-12', after: '' }] }, 'ref cleared (was PR-12).'],
    [
      { changes: [{ label: 'place', before: 'OLD', after: 'HO', afterName: 'Head Office' }] },
      'place changed from OLD to Head Office.',
    ],
    [
      { changes: [{ label: 'Lock', from: false, to: true }, { after: 0 }, { after: 'third' }] },
      'Lock changed from No to Yes. Value changed to 0. Value changed to third.',
    ],
    [
      {
        changes: Array.from({ length: 50 }, (_none, index) => ({
          field: `${index}`,
          after: 'x'.repeat(4000),
        })),
      },
      `${Array.from({ length: 38 }, (_none, index) => `${index} changed to ${'x'.repeat(240)}….`).join(' ')} And 12 more.`,
    ],
    [
      { changes: [{ field: 'text', before: `${'x'.repeat(500)}a`, after: `${'x'.repeat(500)}b` }] },
      `text changed from …${'x'.repeat(40)}a to …${'x'.repeat(40)}b.`,
    ],
    [
      {
        changes: [
          { label: 'organisations', before: '[]', after: '[{"name":"A"}]' },
          { label: 'tag', after: '[new]' },
        ],
      },
      'organisations: A added. tag changed to [new].',
    ],
    [
      {
        changes: [
          {
            label: 'vehicles',
            before: [
              van,
              { _qelEntityId: 'w', plate: 'B 2', photo: { originalName: 'b.jpg', sizeBytes: 5 } },
            ],
            after: [
              { ...van, plate: 'A 3', color: 'Red' },
              { _qelEntityId: 'x', plate: 'C 4' },
            ],
          },
        ],
      },
      'vehicles: C 4 added; B 2 removed with the photo b.jpg (5 B); Ford A 3: plate changed from A 1 to A 3; Ford A 3: color changed to Red.',
    ],
    [
      {
        changes: [
          { label: 'vehicles', after: Array.from({ length: 200 }, () => ({ name: 'x'.repeat(90) })) },
        ],
      },
      `vehicles: ${Array.from({ length: 101 }, () => `${'x'.repeat(80)}… added`).join('; ')}; and 99 more.`,
    ],
    // An old list without identities doesn't say which organisation is which.
    [
      { changes: [{ label: 'organisations', before: '[{"name":"A"}]', after: '[{"name":"B"}]' }] },
      'organisations changed.',
    ],
    [{ before: ['a', 'b'], after: ['b', 'c'] }, 'Added: c. Removed: a.'],
    [{ entityPhotoRevision: { current: null, previous: PHOTO } }, `old.jpg (5 B), SHA-256 ${HASH}`],
    [
      { name: 'Ada', entityPhotoRevision: { current: null, previous: PHOTO } },
      `Ada: old.jpg (5 B), SHA-256 ${HASH}`,
    ],
    [
      {
        originalName: 'new.jpg',
        entityPhotoRevision: { current: { ...PHOTO, originalName: 'new.jpg' }, previous: PHOTO },
      },
      `new.jpg (5 B), SHA-256 ${HASH}, in place of old.jpg (5 B), SHA-256 ${HASH}`,
    ],
    [
      { personId: 7, photo: { originalName: 'a.jpg', sizeBytes: 5, sha256: HASH } },
      `with the photo a.jpg (5 B), SHA-256 ${HASH}`,
    ],
    [
      { personId: 7, removedLinkCount: 0, values: { role: 'Witness' }, photo: { originalName: 'a.jpg' } },
      'with the photo a.jpg · role: Witness',
    ],
    [
      {
        mediaType: 'photo',
        filePath: 'C:\\x\\ev-8\\photo_1798452613343_door.jpg',
        previousFilePath: '/x/ev-8/photo_1798452607966_key_1.jpg',
        sizeBytes: 1536,
        sha256: HASH,
      },
      `door.jpg (1.5 KB), SHA-256 ${HASH}, in place of key_1.jpg`,
    ],
    [
      { filename: 'a.txt', integrity: { comparison: 'mismatch' }, review: { reason: 'For the court' } },
      'It does not match its recorded hash. Reason: For the court',
    ],
    [
      { fileNames: ['a.jpg', 'b.jpg'], fileCount: 47, zipPath: '/x/a.zip' },
      'Files: a.jpg, b.jpg and 45 more',
    ],
    [{ custodyEventId: 2, toCustodian: 'Lab', reason: 'Altered' }, 'to custodian: Lab · reason: Altered'],
    [
      { clipIds: [7], clips: [{ clipId: 7, label: 'gate', fileSize: 5, fileHash: HASH }] },
      `gate (5 B), SHA-256 ${HASH}`,
    ],
    [{ reason: 'Unread.', fileNames: ['a.jpg'], fileCount: 1 }, 'Unread. Files: a.jpg'],
    [{ changes: [null], fileName: 'C:\\x\\a.jpg', sizeBytes: 1536 }, 'a.jpg (1.5 KB)'],
    [{ fileName: 'a', sizeBytes: 1, sha256: HASH }, `a (1 B), SHA-256 ${HASH}`],
    [{ fileName: 'a', sizeBytes: 0 }, 'a (0 B)'],
    [{ fileName: 'a', sizeBytes: null }, 'a'],
    [{ storedName: 'a' }, 'a'],
    [{ apiToken: 'x', case_no: 'C-1', list: [1, 2], c: 3 }, 'case no: C-1 · list: 1, 2 · c: 3'],
    [{ personId: 7, patch: { firstName: 'Max', actor: 'ada' } }, 'first name: Max'],
    [{ personId: 7, patch: { role: 'Witness', phone: '' } }, 'role: Witness'],
    [
      { personId: 7, patch: { role: 'Witness', phone: '' }, cleared: ['phone'] },
      'role: Witness · phone cleared',
    ],
    [
      {
        personId: 7,
        patch: { role: 'Suspect', phone: '' },
        was: { role: 'Witness', phone: '555-0147' },
        cleared: ['phone'],
      },
      'role changed from Witness to Suspect · phone cleared (was 555-0147)',
    ],
    [
      {
        changes: [
          { label: 'Start', before: '2026-12-12T20:13:14.000Z', after: '2026-12-12T20:13:50.000Z' },
          { label: 'End', before: '2026-12-12T20:14:00.000Z', after: '2026-12-12T20:15:00.000Z' },
        ],
      },
      'Start changed from Dec 12, 2026, 20:13:14 UTC to Dec 12, 2026, 20:13:50 UTC. End changed from Dec 12, 2026, 20:14 UTC to Dec 12, 2026, 20:15 UTC.',
    ],
    [{ clipId: 7, clipStartAt: { before: 1, after: 2 } }, 'clip start at changed from 1 to 2'],
    [{ personId: 7 }, 'person id: 7'],
    [{ itemId: 7, patch: { lat: 49.28, lng: -123.1, label: 'Van' } }, 'position · label: Van'],
    [{ itemId: 7, patch: { lat: 49.28, lng: -123.1, drawnOnMap: false } }, 'position · drawn on map: No'],
    [
      { itemId: 7, patch: { lat: 49.28, lng: -123.1, lat2: 49.3, lng2: -123, drawnOnMap: true } },
      'position: 49.28000, -123.10000 – 49.30000, -123.00000 · drawn on map: Yes',
    ],
    [
      { context: 'Van', body: 'It lies in C:\\Evidence\\van.jpg.' },
      'context: Van · body: It lies in C:\\Evidence\\van.jpg.',
    ],
    ['{broken', ''],
    [`{"patch":{"role":${'['.repeat(10_000)}${']'.repeat(10_000)}}}`, ''],
    [['a'], ''],
  ]) {
    // Meta arrives as an object or as JSON text. Broken JSON, a bare array and a value nested
    // 10,000 levels deep must all give an empty string instead of throwing, because one unreadable
    // row would otherwise stop a whole export.
    assert.equal(summarizeAuditMetadata({ meta }), expected);
  }
});

test('a link is printed as it was typed, in whatever direction its names and its relationship read', () => {
  // Printed is one string when all that has a direction reads from the right, and otherwise five
  // parts: source, space, relationship, space, target. U+200E and U+200F are the invisible
  // left-to-right and right-to-left marks. Phone numbers get the first, so that their groups of
  // digits keep their order within Arabic text. In the last four cases the relationship is written
  // with the marks expected in the output, and they are stripped to make the input, so the two
  // differ in nothing else.
  const cases: [source: string, relationship: string, target: string, printed: string | string[]][] = [
    // All of it reads from the right, but phone numbers from the left.
    ['محمد (no. 2)', 'هدد', 'أحمد (no. 3)', '\u200fمحمد (no. 2) هدد أحمد (no. 3)\u200f'],
    ['(050) 12-34', 'هدد', '+971.50.123', '\u200f\u200e(050) 12-34 هدد \u200e+971.50.123\u200f'],
    ['050 123', '→', '050 456', ['050 123', ' ', '→', ' ', '050 456']],
    ['محمد', 'knows', 'أحمد', ['\u200eمحمد', ' ', 'knows', ' ', '\u200eأحمد']],
    ['محمد +971 50 123', 'called', 'Sara', ['\u200eمحمد \u200e+971 50 123', ' ', 'called', ' ', 'Sara']],
    ['Sara', 'هدد', '+971 50 123', ['Sara', ' ', '\u200fهدد\u200f', ' ', '+971 50 123']],
    ...[
      'حضر 01.02.2026–03.02.2026 من 10:00 إلى 12:30',
      'حضر من 10:00 AM إلى 12:30 PM',
      'دفع \u200f$1,500 في \u200f2026-02-01 نقدا',
      'اتصل \u200e+971 50 123 من بيته',
    ].map((relationship): (typeof cases)[number] => [
      'Sara',
      relationship.replace(/[\u200e\u200f]/g, ''),
      'Peter',
      ['Sara', ' ', `\u200f${relationship}\u200f`, ' ', 'Peter'],
    ]),
  ];
  for (const [source, relationship, target, printed] of cases) {
    // The row has no separate fields for source and target. The summary runs all three together,
    // and the relationship also stands alone after the colon in the message.
    const row = {
      message: `Manual link created: ${relationship}`,
      meta: { linkId: 'a', summary: `${source} ${relationship} ${target}` },
    };
    assert.deepEqual(wordAuditSummary(row), printed);
    // Index 2 of the five parts is the relationship, which must carry the same marks in the
    // message as in the summary. When printed is a single string, that index would pick out just
    // one character, so the check is skipped.
    if (Array.isArray(printed))
      assert.deepEqual(wordAuditMessage(row), ['Manual link created: ', printed[2]]);
  }
});

test('the timeline prints events by local day, newest first, and only counts technical rows', () => {
  // Rows 1 and 2 are two minutes apart but fall on different local days. Rows 2 and 3 share a
  // time, so the higher id comes first. Row 4 is technical by its category, despite the leading
  // space, and row 5 by its message. Row 6 has no readable time and goes last, under an unknown
  // date.
  const logs = [
    { id: 1, ts: localTime(4, 23, 59), category: 'File', message: 'First' },
    { id: 2, ts: localTime(5, 0, 1), category: 'Settings', level: 'Audit', message: 'Second', actor: 'Ana' },
    { id: 3, ts: localTime(5, 0, 1), category: 'Manual', message: 'Third' },
    { id: 4, ts: localTime(6), category: ' Trace' },
    { id: 5, ts: localTime(7), message: 'Case mutation processed' },
    { id: 6, ts: 'never' },
  ];
  const document = String(buildAuditTimelineHtml({ case: {}, logs }));
  // The offset printed after a time depends on the machine, so it is removed before comparing.
  const text = textOf(document).replace(/ UTC\S*/g, '');
  // The counts must add up: 6 records less 2 technical ones leave 4 displayed. The date range ends
  // on March 5, because technical rows and the undated row don't extend it.
  assert.equal(
    text.slice(text.indexOf('Date range:')),
    [
      'Date range: Mar 04, 2024 - Mar 05, 2024 Displayed events: 4 Immutable records: 6 Technical omitted: 2',
      'Evidence 1 Tasks 0 Findings 0 Comments 0 Packages 0 Manual 1 Audit 1 General 1',
      'March 5, 2024 00:01:00 System Timeline annotation added Manual Ref: EVT-000003 Manual · INFO Third',
      '00:01:00 Ana Second Audit Ref: EVT-000002 Settings · AUDIT',
      'March 4, 2024 23:59:00 System First Evidence Ref: EVT-000001 File · INFO',
      'Unknown date never never System Audit event General Ref: EVT-000006 System · INFO',
    ].join(' '),
  );
  // The lookbehind picks just the attribute values, in printed order: rows 3, 2, 1 and 6.
  assert.deepEqual(document.match(/(?<=data-event-visual=")\w+/g), [
    'manual',
    'settings',
    'evidence',
    'general',
  ]);
  // The data still holds the technical rows, newest first, along with their count. Leaving them
  // out is up to the HTML builder, so other users of the data must filter for themselves.
  const { events, technicalEventCount } = buildAuditTimelineData({ case: {}, logs });
  assert.deepEqual([events.map(({ id }) => id), technicalEventCount], [[5, 4, 3, 2, 1, 6], 2]);
  // A case without a list of logs must still give a full document, with the default classification
  // and a note that nothing is recorded.
  assert.match(
    textOf(buildAuditTimelineHtml({ case: {} })),
    /INTERNAL .* No recorded events .* Audit 0 No audit events are recorded/,
  );
});

test('what a user has done many times in a row prints as one line', () => {
  // Rows 2, 3 and 5 agree in actor, message, metadata and day, so they merge, although no row has
  // the id 4. Row 1 differs only in its day, row 6 in its actor and row 7 in its metadata, and
  // each of these is enough to keep a row on its own line.
  const note = { category: 'Case', level: 'Audit', actor: 'Ana', message: 'Case notes updated' };
  const meta_json = '["intake"]';
  const logs = [
    { ...note, id: 1, ts: localTime(4, 23, 58), meta_json },
    { ...note, id: 2, ts: localTime(5, 9, 1), meta_json },
    { ...note, id: 3, ts: localTime(5, 9, 2), meta_json },
    { ...note, id: 5, ts: localTime(5, 9, 4), meta_json },
    { ...note, id: 6, ts: localTime(5, 9, 5), meta_json, actor: 'Ben' },
    { ...note, id: 7, ts: localTime(5, 9, 6), meta_json: '["conclusion"]', actor: 'Ben' },
  ];
  const text = textOf(buildAuditTimelineHtml({ case: {}, logs })).replace(/ UTC\S*/g, '');
  // The count stays at 6, the number of rows, though only four lines are printed.
  assert.match(text, /Displayed events: 6 /);
  // A merged line gives its times and ids from earliest to latest, even though the lines
  // themselves run newest first.
  assert.deepEqual(text.match(/[\d:]+( – [\d:]+)? \w+ Case notes updated( \d+ times)? Audit Ref: [^·]+/g), [
    '09:06:00 Ben Case notes updated Audit Ref: EVT-000007 Case ',
    '09:05:00 Ben Case notes updated Audit Ref: EVT-000006 Case ',
    '09:01:00 – 09:04:00 Ana Case notes updated 3 times Audit Ref: EVT-000002 – EVT-000005 Case ',
    '23:58:00 Ana Case notes updated Audit Ref: EVT-000001 Case ',
  ]);
});

test('the manifest lists files in evidence order and counts the lines of the checksum list', () => {
  // The two halves differ because the document breaks a hash after 32 characters. textOf turns
  // that break into a space, and the replacement below accepts the halves only in the right order.
  const sha256 = 'a'.repeat(32) + 'b'.repeat(32);
  // The files are given out of order and identified in different ways: one by id, one by
  // evidenceId and one by neither, which sorts last. The case_media entry must leave the evidence
  // table for the one of reference photos, so 4 files become 3 and 1.
  const document = buildManifestPdfHtml(
    {
      files: [
        { filename: 'none', sizeBytes: 5 * 1024 ** 3 },
        { evidenceId: 12, originalName: 'twelve', sizeBytes: 1536, sha256: 'short' },
        { evidenceId: null, type: 'case_media', filename: '01_Ana' },
        { id: 3, filename: 'three', originalName: 'Three.doc', docType: 'DOC', sizeBytes: 0, sha256 },
      ],
      cocFiles: [{ evidenceId: 3, filename: 'coc', sizeBytes: 1023, sha256 }],
      reportPdf: { filename: 'report', sha256 },
      timelinePdf: { filename: 'unhashed' },
      manifestPdf: { filename: 'self', sha256 },
      auxiliaryFiles: [{ type: 'sha256_manifest', sha256 }],
    },
    'C-1',
  );
  const text = textOf(document).replaceAll(`${'a'.repeat(32)} ${'b'.repeat(32)}`, 'HASH');
  // Sizes stop at megabytes, so 5 × 1024³ bytes print as 5120.0 MB. A size of 0 prints as "0 B",
  // while a missing one isn't shown as zero.
  assert.match(
    text,
    /\(3 files\) .* 1 three Original name: Three\.doc DOC 0 B HASH 2 twelve - 1\.5 KB short 3 none - 5120\.0 MB Reference Photos \(1 file\) .* 1 01_Ana - .* Chain/,
  );
  // The timeline has no hash and is left out of the generated reports, so 2 files are counted
  // there and not 3.
  assert.match(
    text,
    /1 EV-0003 coc 1023 B HASH Generated Reports \(2 files\) .* 1 report HASH 2 self HASH Package Verification Files \(1 file\)/,
  );
  // Six entries carry a sha256 value, yet 4 lines are expected, so having a value isn't enough to
  // be counted.
  assert.match(text, /verify 4 payload checksum records with/);
  // Sections for which the manifest holds no data must not leave a heading behind.
  assert.doesNotMatch(text, /Physical|Integrity|Statement/);
  assert.match(
    textOf(buildManifestPdfHtml({}, 'C-1')),
    /No digital evidence files in this package\. From the package root, verify 0/,
  );
});

test('the drawing sorts rows into lanes and merges dots that would overlap', () => {
  const row = (category: string, message: string, ts = '2024-03-01') => ({ category, message, ts });
  // The first three rows share a date and must end up in one lane, although their categories
  // differ. The last row has no readable time and gets no dot.
  const logs = [
    row('Evidence', 'Status set'),
    row('Case', 'Case closed'),
    row('Case', 'On hold'),
    row('Task', 'Added', '2024-03-03'),
    row('File', '', 'never'),
  ];
  const drawing = String(buildTimelineSvg(logs, [{ created_at: '2024-03-02' }]));
  // The three rows of March 1 merge into one larger dot at x 62, with radius 5.4 instead of 3.8,
  // and the task of March 3 sits at x 518. The pattern is greedy, so it finds two dots only as
  // long as each stands on its own line of the SVG.
  assert.deepEqual(drawing.match(/cx=.* r="[\d.]+"/g), [
    'cx="518.0" cy="49.0" r="3.8"',
    'cx="62.0" cy="159.0" r="5.4"',
  ]);
  assert.doesNotMatch(drawing, /Today/);
  // Draws two rows, the first at the Unix epoch and the second the given number of days later, and
  // counts the elements at y 182. If there are none, the result is undefined and the comparison
  // fails.
  const ticksOver = (days: number) =>
    String(
      buildTimelineSvg([0, days].map((day) => ({ ts: new Date(day * 86_400_000).toISOString() }))),
    ).match(/y="182"/g)?.length;
  // A span of 3 days gets 4 ticks, one for each day with both ends. 7 days would need 8 that way
  // but get 7, and just beyond 90 days the number falls from 7 to 5, so both sides of that limit
  // are tested.
  assert.deepEqual([3, 7, 90, 90.1].map(ticksOver), [4, 7, 7, 5]);
  // With no row that can be placed in time, the drawing is an empty string and not an empty frame.
  assert.equal(String(buildTimelineSvg([row('File', '', '')])), '');
});

test('the audit log names the case of a row only in a list across cases', () => {
  // The first change has neither label nor new value, so it prints as "Value" with a dash after
  // the arrow, and its 40 characters are cut to 25. The second change must add nothing to the
  // line. The second row has no case number and shows a dash in that column.
  const logs = [
    {
      message: 'Edited',
      case_no: 'C-9',
      meta_json: JSON.stringify({ changes: [{ before: 'x'.repeat(40) }, { before: '[]', after: '[{}]' }] }),
    },
    { meta: { key: 'theme' } },
  ];
  assert.match(
    textOf(buildAuditLogPdfHtml(logs, 'Log')),
    /Event Case - INFO - System Edited Value: x{25} -&gt; - C-9 .* key: theme -/,
  );
  // Once the export is limited to one case, the column would repeat the same number in each row,
  // so it goes, even for a row with a number of its own.
  assert.doesNotMatch(textOf(buildAuditLogPdfHtml(logs, 'Log', { caseNo: 'C-1' })), /C-9|Overview/);
  assert.match(buildAuditLogPdfHtml([], 'Log'), /No log entries/);
});

test('markup in any field stays text', () => {
  // Closes an attribute and its tag before opening a new element, so it would show up both in
  // attribute values and in running text if a builder failed to escape it.
  const bad = '"><script>';
  // Gives each key in a space-separated list the same markup as its value. A field that a builder
  // starts to print has to be added to these lists to be covered.
  const filled = (keys: string) => Object.fromEntries(keys.split(' ').map((key) => [key, bad]));
  const logs = [
    {
      ...filled('ts level category actor message case_no'),
      meta: { changes: [filled('label before after')] },
    },
  ];
  const files = [filled('filename relativePath docType type sha256')];
  const manifest = {
    ...filled('exportedAt exportedBy software packageHash packageVersion'),
    case: filled('title investigator'),
    files,
    physicalFiles: files,
    mapFiles: files,
  };
  for (const document of [
    buildAuditTimelineHtml(
      { case: filled('caseNo title classificationCode'), logs },
      filled('generatedAt headerLogoDataUri'),
    ),
    buildAuditLogPdfHtml(logs, bad, filled('exportedBy exportedAt')),
    buildManifestPdfHtml(manifest, bad, { classificationLabel: bad }),
  ]) {
    // Matches an opening script tag wherever it comes from, so the test also fails if a template
    // gains a script element of its own.
    assert.doesNotMatch(String(document), /<script/i);
  }
});
