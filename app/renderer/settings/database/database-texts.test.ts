/*
 * Pins the wording of the database pane: heartbeat ages, workspace activity, encryption, refused
 * passphrases and backup readiness. The functions under test take plain values and return texts,
 * so no page or host is needed. Most cases are rows of a table, built by spreading a base object
 * and changing the few fields that matter, and a loop compares each row with its expected texts.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { CaseDbEncryptionStatus } from '../../../src/shared/backup/encryption.ts';
import type { BackupReadinessItem } from '../../../src/shared/backup/readiness.ts';
import type { DatabaseMaintenanceStatus } from '../../../src/shared/backup/workspace-activity.ts';
import { activityLines, activitySummary, formatHeartbeatAge } from './activity-texts.ts';
import { encryptionTexts } from './encryption-texts.ts';
import { refusalOf } from './passphrase-prompt.ts';
import { backupResultMessage, itemText, summaryText } from './readiness-texts.ts';

/**
 * Pairs that sit on the limits: 4999 and 5000 part "active now" from seconds, 59,999 would be the
 * last value in seconds. 59,500 rounds up to 60 seconds without becoming a minute, and "1 minutes"
 * is the expected wording.
 */
const ages: [ms: number | null | undefined, text: string][] = [
  [null, 'age unavailable'],
  [-1, 'age unavailable'],
  [4999, 'active now'],
  [5000, '5 seconds ago'],
  [59_499, '59 seconds ago'],
  [59_500, '60 seconds ago'],
  [60_000, '1 minutes ago'],
  [90_000, '2 minutes ago'],
];
// Compared as whole lists, so one failure shows all ages side by side.
test('the age of a heartbeat', () => {
  assert.deepEqual(
    ages.map(([ms]) => formatHeartbeatAge(ms)),
    ages.map(([, text]) => text),
  );
});

/**
 * The base of each activity case: nothing runs, nothing is pending, and no sweep has ever
 * succeeded, so activityLines gives no line.
 */
const QUIET: DatabaseMaintenanceStatus = {
  maintenanceActive: false,
  maintenance: null,
  activeInstances: [],
  packageVersionIntegrity: null,
  lastBackupAt: null,
  retention: { pending: false, reason: null, lastAttemptAt: null, lastSuccessAt: null },
};
/**
 * A complete record. Its heartbeat of 10 ms reads "active now".
 */
const ada = {
  pid: 4321,
  windowsUser: 'ada',
  version: '1.0.0',
  operation: null,
  startedAt: null,
  heartbeatAgeMs: 10,
  processState: 'alive',
  processIdentityState: '',
  staleReason: null,
  unreadable: false,
} as const;
/**
 * Has both kinds of missing value, null and the empty string, as each has to lead to the fallback
 * wording. The process state is still ada's 'alive', which is why the case below sets its own.
 */
const unknown = { ...ada, pid: null, windowsUser: '', version: '', heartbeatAgeMs: null };
/**
 * The first text of a row is the summary, and the rest are the detail lines in their order.
 */
const activities: [what: string, status: Partial<DatabaseMaintenanceStatus>, texts: string[]][] = [
  ['a quiet workspace', {}, ['0 active QEL instances']],
  [
    'one instance',
    { activeInstances: [ada] },
    ['1 active QEL instance', 'ada - PID 4321, 1.0.0, alive, active now'],
  ],
  [
    'an instance whose record says nothing',
    { activeInstances: [{ ...unknown, processState: 'indeterminate' }] },
    [
      '1 active QEL instance',
      'Unknown Windows user - PID unavailable, version unavailable, indeterminate, age unavailable',
    ],
  ],
  [
    'maintenance and a pending sweep at once',
    {
      maintenanceActive: true,
      maintenance: { ...ada, operation: 'db:backup' },
      packageVersionIntegrity: { ok: false, indexInstalled: false, duplicateGroupCount: 1 },
      retention: { ...QUIET.retention, pending: true, reason: 'workspace_in_use' },
    },
    [
      'Automatic retention sweep pending',
      'Package version integrity requires support review (1 duplicate group)',
      'db:backup by ada (PID 4321, active now)',
      'Retention pending: workspace is in use by another QEL instance; last attempt never; last success never',
    ],
  ],
];
for (const [what, status, texts] of activities) {
  test(`the workspace's activity: ${what}`, () => {
    // The merge is shallow: a row that changes `retention` has to supply the whole object, hence
    // the spread of QUIET.retention in the last one.
    const shown = { ...QUIET, ...status };
    // An exact comparison, so an extra or misplaced line fails as well.
    assert.deepEqual([activitySummary(shown), ...activityLines(shown)], texts);
  });
}

/**
 * A device that could remember the passphrase but has not been set up to.
 */
const device = { available: true, configured: false, remembered: false };
/**
 * Unlocked although encryption is off. ON inherits this, so each case with encryption on describes
 * an open database.
 */
const OFF = { supportsEncryption: true, enabled: false, unlocked: true, deviceRemember: device };
const ON = { ...OFF, enabled: true };
const remembered = { ...device, configured: true, remembered: true };
/**
 * Four patterns a row, for word, detail, note and device text, in that order. `/^$/` demands an
 * empty text. The interrupted change shows that a recovery warning replaces the usual note and
 * leaves the other three alone.
 */
const encryptions: [what: string, status: object, texts: readonly RegExp[]][] = [
  ['off', OFF, [/^Off$/, /stored without encryption/, /^When enabled, QEL will ask/, /^$/]],
  [
    'a build without the cipher',
    { ...OFF, supportsEncryption: false },
    [/^Unavailable$/, /does not include/, /^Install or rebuild/, /unavailable in this build\.$/],
  ],
  ['on', ON, [/^On$/, /unlocked for this session\.$/, /remain unencrypted\.$/, /required after every/]],
  [
    'remembered',
    { ...ON, deviceRemember: remembered },
    [/^On$/, /and remembered on this device\.$/, /remain unencrypted\.$/, /can auto-unlock/],
  ],
  [
    'on, and a device that keeps no secrets',
    { ...ON, deviceRemember: { ...device, available: false } },
    [/^On$/, /for this session\.$/, /device unlock is unavailable on this device\.$/, /so the database/],
  ],
  [
    'an interrupted change',
    { ...ON, recoveryWarning: 'It was interrupted.' },
    [/^On$/, /for this session\.$/, /^It was interrupted\.$/, /required after every/],
  ],
];
for (const [what, status, expected] of encryptions) {
  test(`the encryption's texts: ${what}`, () => {
    // This `device` is the text about device unlock and hides the constant of the same name above.
    const { word, detail, note, device } = encryptionTexts(status as CaseDbEncryptionStatus);
    const texts = [word, detail, note, device];
    // The place of a pattern picks the text that it is matched against, so reordering either list
    // breaks the pairing.
    for (const [place, pattern] of expected.entries()) assert.match(texts[place] ?? '', pattern);
  });
}

/**
 * A null confirmation stands for a prompt that asks only once. Eight spaces are long enough but
 * still count as no passphrase, whereas a space before seven digits counts towards the eight. A
 * confirmation that is too short is reported as such before the two are compared.
 */
const unconfirmed: [passphrase: string, confirmation: string | null, refusal: string | undefined][] = [
  ['        ', null, 'Enter the database passphrase to continue.'],
  ['1', null, 'The database passphrase is 1 character long. It must be at least 8 characters.'],
  ['1234567', null, 'The database passphrase is 7 characters long. It must be at least 8 characters.'],
  ['12345678', '1', 'The confirmation passphrase is 1 character long. It must be at least 8 characters.'],
  ['12345678', '12345679', 'The database passphrases do not match.'],
  [' 1234567', ' 1234567', undefined],
  ['12345678', null, undefined],
];
test('a passphrase is refused with the reason', () => {
  for (const [passphrase, confirmation, refusal] of unconfirmed) {
    // An expected undefined means that there is no refusal, so the passphrase is accepted.
    assert.equal(refusalOf(passphrase, confirmation)?.message, refusal);
  }
});

test('how many originals are ready', () => {
  // All counts at zero; each case raises only those that it is about.
  const none = { total: 0, ready: 0, blocked: 0, firstObservedEligible: 0, firstObservedBaselines: 0 };
  const still = "Backup still checks each original's SHA-256 when it runs.";
  assert.equal(summaryText(none), `No blockers found in 0 originals. ${still}`);
  // The noun follows the total, hence "1 of 1 original". Once something is blocked, the number
  // that can receive a baseline is named even when it is 0.
  assert.equal(
    summaryText({ ...none, total: 1, blocked: 1 }),
    `1 of 1 original would stop a complete backup. 0 originals can receive a first-observed baseline. ${still}`,
  );
  // The note about existing baselines comes last, and also when nothing is blocked.
  assert.equal(
    summaryText({ ...none, total: 3, firstObservedBaselines: 2 }),
    `No blockers found in 3 originals. ${still} 2 originals carry a first-observed baseline: integrity before that date is unknown.`,
  );
  // Only the beginning is pinned: the singular "1 original carries" and the sentence before it.
  assert.match(backupResultMessage(1), /^Backup created\. 1 original carries a first-observed baseline: /);
});

test('the kinds of originals', () => {
  // Both earlier custody rows share a kind, so the media role alone has to tell photo from file.
  // An entity photo without a type falls back to the word "Entity".
  const items: [item: Partial<BackupReadinessItem>, text: string][] = [
    [{ kind: 'custody_retained', mediaRole: 'photo' }, 'Earlier custody photo: x'],
    [{ kind: 'custody_retained', mediaRole: 'attachment' }, 'Earlier custody file: x'],
    [{ kind: 'entity_photo', entityType: 'vehicle' }, 'Vehicle photo: x'],
    [{ kind: 'entity_photo', entityType: null }, 'Entity photo: x'],
  ];
  for (const [item, text] of items) {
    // The cast lets a row name only the fields that decide the wording. A row could also override
    // the label 'x', as it is spread last.
    assert.equal(itemText({ label: 'x', ...item } as BackupReadinessItem), text);
  }
});
