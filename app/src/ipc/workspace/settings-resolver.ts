import { join, normalize, resolve, win32 } from 'node:path';
import { isDatabaseDamage } from '../../db/database-damage.ts';
import { messageOf, QelError } from '../../shared/errors.ts';
import { normalizeCaseNumberingSettings } from '../../shared/settings/case-numbering.ts';
import { normalizeFileNamingSettings } from '../../shared/settings/file-naming.ts';
import type { ResolvedSettings } from '../../shared/settings/resolved-settings.ts';
import {
  LEGACY_DEFAULT_EVIDENCE_ROOTS,
  normalizeStorageRules,
  type StorageSettings,
} from '../../shared/settings/storage-settings.ts';
import {
  buildUserPrefStorageKey,
  normalizeUserPrefValue,
  USER_PREF_ALLOWED_KEYS,
  type UserPreferences,
} from '../../shared/settings/user-preferences.ts';
import { readRecord, readText } from '../../shared/values/read.ts';
import { targetPathKey } from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import {
  type ManagedPathValidation,
  validateManagedEvidenceRoot,
} from '../../utils/storage/managed-path-checks.ts';
import { getSharedDataDir } from '../../utils/workspace/shared-data-path.ts';

type Settings = Readonly<Record<string, unknown>>;

/** The part of the case database that holds the settings. */
export interface SettingsSource {
  getSettings(): Settings;
  getSetting(key: string): unknown;
}

export interface EvidenceRootInfo {
  readonly storage: StorageSettings;
  /** The configured root, which may be unsafe. */
  readonly root: string;
  readonly defaultRoot: string;
  readonly managedStorageBase: string;
  readonly validation: ManagedPathValidation;
  /** Whether the configured root is a custom folder outside managed storage. */
  readonly legacyExternalRoot: boolean;
  /** Where such a folder is to be copied. */
  readonly migrationTarget: string | null;
}

export type SettingsResolver = ReturnType<typeof createSettingsResolver>;

const log = logFor('settings');

/** The settings that the host itself acts on. Each call reads them afresh. */
export function createSettingsResolver({
  ensureDb,
  getDefaultEvidenceRoot,
  getDataDir = getSharedDataDir,
}: {
  readonly ensureDb: () => SettingsSource;
  readonly getDefaultEvidenceRoot: () => string;
  readonly getDataDir?: () => string;
}) {
  /** Falls back to the defaults when the database is locked or blocked, but not when it is damaged. */
  function readSettings(read = (db: SettingsSource): Settings => db.getSettings()): Settings {
    try {
      return read(ensureDb());
    } catch (error) {
      if (isDatabaseDamage(error)) throw error;
      log.warn('The settings cannot be read; the defaults apply.', { reason: messageOf(error) });
      return {};
    }
  }

  function normalizeStorageSettings(stored: unknown): StorageSettings {
    const given = readRecord(stored);
    const defaultRoot = getDefaultEvidenceRoot();
    const isCustom = Boolean(given.useCustomEvidenceRoot);
    const text = readText(given.evidenceRoot);
    const evidenceRoot = !text || (!isCustom && isLegacyDefault(text)) ? defaultRoot : normalize(text);
    return {
      ...given,
      evidenceRoot,
      useCustomEvidenceRoot:
        isCustom && targetPathKey(resolve(evidenceRoot)) !== targetPathKey(resolve(defaultRoot)),
      ...normalizeStorageRules(given),
    };
  }

  /** Reads only its own row: an import asks several times for each file, and reading all settings scans the cases. */
  const getStorageSettingsSafe = (): StorageSettings =>
    normalizeStorageSettings(readSettings((db) => ({ storage: db.getSetting('storage') })).storage);

  /** Pass `stored` to validate storage settings before they are saved. */
  function getConfiguredEvidenceRootInfo(stored?: unknown): EvidenceRootInfo {
    const storage = stored === undefined ? getStorageSettingsSafe() : normalizeStorageSettings(stored);
    const managedStorageBase = getDataDir();
    const defaultRoot = getDefaultEvidenceRoot();
    const root = storage.useCustomEvidenceRoot ? storage.evidenceRoot : defaultRoot;
    const validation = validateManagedEvidenceRoot(root, managedStorageBase);
    const legacyExternalRoot = storage.useCustomEvidenceRoot && !validation.ok;
    const migrationTarget = legacyExternalRoot
      ? join(managedStorageBase, 'evidence-custom', folderNameOf(root))
      : null;
    return {
      storage,
      root,
      defaultRoot,
      managedStorageBase,
      validation,
      legacyExternalRoot,
      migrationTarget,
    };
  }

  /** The configured evidence root; throws if it is unsafe. */
  const getConfiguredEvidenceRoot = (): string => safeRootOf(getConfiguredEvidenceRootInfo());

  /** The same for work that deletes or replaces the evidence. */
  function getSafeDeleteEvidenceRoot(): string {
    const info = getConfiguredEvidenceRootInfo();
    if (info.legacyExternalRoot) {
      throw new QelError(
        'LEGACY_EVIDENCE_ROOT',
        `Legacy custom evidence root must be migrated into QEL managed storage before destructive maintenance can continue. Target: ${info.migrationTarget}`,
      );
    }
    return safeRootOf(info);
  }

  function getResolvedSettingsSnapshot(): ResolvedSettings {
    const settings = readSettings();
    const { storage, legacyExternalRoot, managedStorageBase, migrationTarget } =
      getConfiguredEvidenceRootInfo(settings.storage ?? {});
    return {
      storage: { ...storage, legacyExternalRoot, managedStorageBase, migrationTarget },
      case_numbering: normalizeCaseNumberingSettings(settings.case_numbering),
      file_naming: normalizeFileNamingSettings(settings.file_naming),
    };
  }

  function getUserPreferenceOverridesForUsername(username: string): Partial<UserPreferences> {
    if (!username.trim()) return {};
    const db = ensureDb();
    const preferences = USER_PREF_ALLOWED_KEYS.map((key) => {
      const stored = db.getSetting(buildUserPrefStorageKey(username, key));
      return [key, stored == null ? null : normalizeUserPrefValue(key, stored)] as const;
    });
    return Object.fromEntries(preferences.filter(([, value]) => value !== null));
  }

  /** The shared settings as this user sees them. */
  function getMergedSettingsForUsername(
    username: string,
    settings: Settings = ensureDb().getSettings(),
  ): Settings {
    const { time_format, ...merged }: Settings = {
      ...settings,
      ...getUserPreferenceOverridesForUsername(username),
    };
    return merged;
  }

  return Object.freeze({
    normalizeStorageSettings,
    getStorageSettingsSafe,
    getCaseNumberingSettingsSafe: () => normalizeCaseNumberingSettings(readSettings().case_numbering),
    getFileNamingSettingsSafe: () => normalizeFileNamingSettings(readSettings().file_naming),
    getConfiguredEvidenceRootInfo,
    getConfiguredEvidenceRoot,
    getSafeDeleteEvidenceRoot,
    getResolvedSettingsSnapshot,
    getUserPreferenceOverridesForUsername,
    getMergedSettingsForUsername,
  });
}

function safeRootOf({ validation }: EvidenceRootInfo): string {
  if (!validation.ok) throw new QelError('UNSAFE_EVIDENCE_ROOT', validation.reason);
  return validation.resolvedPath;
}

/** They are Windows paths, wherever the workspace is read. */
const isLegacyDefault = (root: string): boolean =>
  LEGACY_DEFAULT_EVIDENCE_ROOTS.some(
    (legacy) => targetPathKey(win32.resolve(root), win32) === targetPathKey(legacy, win32),
  );

/** Resolved first, or a root ".." would be copied over the data folder. */
const folderNameOf = (root: string): string =>
  win32.basename(resolve(root)).replace(/[^\w.-]/g, '_') || 'legacy';
