/*
 * These tests run the settings resolver over plain objects in place of the case database. They
 * cover which evidence root is in force, when a custom root is refused and where it is to be
 * copied, what happens when the database can't be read, and how a user's preferences lie over the
 * shared settings. Only the data folder is real.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { describe, test } from 'node:test';
import type { QelError } from '../../shared/errors.ts';
import { createSettingsResolver } from './settings-resolver.ts';

const dataRoot = fs.realpathSync(fs.mkdtempSync(join(tmpdir(), 'settings-')));
const defaultRoot = join(dataRoot, 'evidence');

/** A resolver over these settings and preference rows. */
const resolverOf = (settings: Record<string, unknown>, rows: Record<string, unknown> = {}) =>
  createSettingsResolver({
    ensureDb: () => ({
      getSettings: () => settings,
      // Preference rows win over settings of the same key, and a missing key gives null, which the
      // resolver takes as no preference.
      getSetting: (key) => ({ ...settings, ...rows })[key] ?? null,
    }),
    getDefaultEvidenceRoot: () => defaultRoot,
    getDataDir: () => dataRoot,
  });

describe('the evidence root in force', () => {
  const rows: [what: string, stored: object, root: string, isCustom: boolean][] = [
    [
      'is the default one where none is stored',
      { evidenceRoot: '', useCustomEvidenceRoot: true },
      defaultRoot,
      false,
    ],
    [
      'is the default one in place of a former default',
      { evidenceRoot: 'd:/qel/Evidence/' },
      defaultRoot,
      false,
    ],
    [
      'is the default one, however it is written',
      { evidenceRoot: `${dataRoot}/x/../evidence/`, useCustomEvidenceRoot: true },
      defaultRoot,
      false,
    ],
    [
      'is the chosen one',
      { evidenceRoot: ` ${dataRoot}/mine `, useCustomEvidenceRoot: true },
      join(dataRoot, 'mine'),
      true,
    ],
  ];
  // Reading and deleting must agree on the root, and the custom flag is true only if the chosen
  // folder differs from the default one.
  for (const [what, storage, root, isCustom] of rows) {
    test(what, () => {
      const resolver = resolverOf({ storage });
      assert.equal(resolver.getConfiguredEvidenceRoot(), root);
      assert.equal(resolver.getSafeDeleteEvidenceRoot(), root);
      assert.equal(resolver.getStorageSettingsSafe().useCustomEvidenceRoot, isCustom);
    });
  }

  // The target is named after the last part of the root, with other characters replaced: "old
  // evidence" gives "old_evidence". A bare "/" has no last part and gives "legacy".
  const outside: [evidenceRoot: string, target: string][] = [
    ['D:\\QEL\\Evidence', 'Evidence'],
    ['/mnt/old evidence', 'old_evidence'],
    ['/', 'legacy'],
  ];
  for (const [evidenceRoot, name] of outside) {
    test(`is refused while it is ${evidenceRoot}, with the folder that it is to be copied to`, () => {
      const resolver = resolverOf({ storage: { evidenceRoot, useCustomEvidenceRoot: true } });
      const { storage } = resolver.getResolvedSettingsSnapshot();
      const target = join(dataRoot, 'evidence-custom', name);
      assert.deepEqual([storage.legacyExternalRoot, storage.migrationTarget], [true, target]);
      assert.throws(resolver.getConfiguredEvidenceRoot, { code: 'UNSAFE_EVIDENCE_ROOT' });
      // The same root gives another code here, because work that deletes checks for a custom root
      // outside before it checks whether the root is valid.
      assert.throws(
        resolver.getSafeDeleteEvidenceRoot,
        (error: QelError) =>
          error.code === 'LEGACY_EVIDENCE_ROOT' && error.message.endsWith(`Target: ${target}`),
      );
    });
  }

  test('is never copied over the data folder', () => {
    // Settings passed in are checked without being stored. Joined as it stands, ".." would cancel
    // "evidence-custom" and make the data folder itself the target.
    const info = resolverOf({}).getConfiguredEvidenceRootInfo({
      evidenceRoot: '..',
      useCustomEvidenceRoot: true,
    });
    assert.equal(join(String(info.migrationTarget), '..'), join(dataRoot, 'evidence-custom'));
  });
});

test('a locked database leaves the host its default rules, but no preferences', () => {
  const resolver = createSettingsResolver({
    ensureDb: () => {
      throw new Error('locked');
    },
    getDefaultEvidenceRoot: () => defaultRoot,
    getDataDir: () => dataRoot,
  });
  assert.deepEqual(resolver.getResolvedSettingsSnapshot(), resolverOf({}).getResolvedSettingsSnapshot());
  assert.equal(resolver.getStorageSettingsSafe().maxFileSize, '25 GB');
  // With settings passed in, the shared ones aren't read. The error comes from the preference
  // rows, which have no fallback.
  assert.throws(() => resolver.getMergedSettingsForUsername('ann', {}), /locked/);
});

test('a damaged database does not pass for default settings', () => {
  const damaged = () => {
    throw Object.assign(new Error('damaged'), { code: 'SQLITE_CORRUPT' });
  };
  const resolver = createSettingsResolver({
    // Both reads must fail: the storage settings come from `getSetting`, the case numbering from
    // `getSettings`.
    ensureDb: () => ({ getSettings: damaged, getSetting: damaged }),
    getDefaultEvidenceRoot: () => defaultRoot,
    getDataDir: () => dataRoot,
  });
  assert.throws(resolver.getConfiguredEvidenceRoot, { code: 'SQLITE_CORRUPT' });
  assert.throws(resolver.getCaseNumberingSettingsSafe, { code: 'SQLITE_CORRUPT' });
});

test("a user's preferences lie over the shared settings", () => {
  const shared = { theme: 'light', compact_cases: true, current_user: 'Ann', time_format: '12h' };
  const rows = {
    'user_pref::ann::theme': 'dark',
    'user_pref::ann::compact_cases': false,
    'user_pref::bob::theme': 'blue',
  };
  const resolver = resolverOf(shared, rows);
  // The merged settings leave out `time_format`, whoever asks.
  const { time_format, ...plain } = shared;
  assert.deepEqual(resolver.getMergedSettingsForUsername(' ann '), {
    theme: 'dark',
    compact_cases: false,
    current_user: 'Ann',
  });
  // Bob's stored theme "blue" is no accepted value, so the shared "light" stays.
  assert.deepEqual(resolver.getMergedSettingsForUsername('bob'), plain);
  // A blank name has no preferences, so the settings passed in come back without `time_format`.
  assert.deepEqual(resolver.getMergedSettingsForUsername('', shared), plain);
});
