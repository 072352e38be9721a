import { normalizeCaseNumberingSettings } from '../../shared/settings/case-numbering.ts';
import { readRecord } from '../../shared/values/read.ts';
import { isoNow } from '../../shared/values/time.ts';
import type { CaseNumbers } from '../cases/case-number.ts';
import { DEFAULT_SETTINGS } from '../schema/default-settings.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import {
  type Classification,
  normalizeClassificationSettings,
  normalizeExportFolderRuleSettings,
} from './taxonomies.ts';

/** The value of a setting that is missing or unreadable. */
const DEFAULTS = {
  storage: DEFAULT_SETTINGS.storage,
  case_numbering: DEFAULT_SETTINGS.case_numbering,
  file_naming: DEFAULT_SETTINGS.file_naming,
  updates: {
    ...DEFAULT_SETTINGS.updates,
    lastStartCode: null,
    lastStartCodeName: null,
    lastRawStatus: null,
    lastRawStatusName: null,
  },
  retention: { closed_to_archive_days: null, archived_to_purge_days: null },
  user_investigator_links: {},
  locations: [],
  doc_types: [],
  priority_tags: [],
  classifications: [],
  investigators: [],
  teams: [],
  case_types: [],
  statuses: [],
  users: [],
  export_folder_rules: [],
} as const;

/** Settings that exist only once they are stored. */
const OPTIONAL_KEYS = [
  'chain_events',
  'notif_rules',
  'theme',
  'compact_cases',
  'current_user',
  'placeholder_investigator_cleanup_v1',
] as const;

/** All settings of the workspace. Stored values have whatever shape their writer gave them. */
export type WorkspaceSettings = {
  readonly [Key in keyof typeof DEFAULTS]: unknown;
} & {
  readonly [Key in (typeof OPTIONAL_KEYS)[number]]?: unknown;
} & {
  /** As stored, but `nextSeq` is what the next case gets this year. */
  readonly case_numbering: Readonly<Record<string, unknown>> & {
    readonly nextSeq: number;
    readonly nextSeqYear: number;
  };
  readonly classifications: readonly Classification[];
  readonly export_folder_rules: readonly object[];
};

export interface Settings {
  getMeta(key: string): string;
  setMeta(key: string, value: string): void;
  /** The stored value, or null for none and for one that can't be read. */
  getSetting(key: string): unknown;
  setSetting(key: string, value: unknown): void;
  getSettings(): WorkspaceSettings;
  /** The next number that an administrator chose, and the year of that choice. */
  getChosenSequence(): { readonly nextSeq: unknown; readonly nextSeqYear: unknown };
}

export function createSettings(
  { statements }: CaseUnit,
  { nextCaseSequence }: Pick<CaseNumbers, 'nextCaseSequence'>,
): Settings {
  const getMeta = (key: string): string => statements.stmtGetMeta.get(key)?.value ?? '';

  function setMeta(key: string, value: string): void {
    statements.stmtSetMeta.run(key, value);
  }

  function getSetting(key: string): unknown {
    // Read outside the `try`: a damaged database must not pass for a missing setting.
    const stored = statements.stmtGetSetting.get(key)?.value;
    try {
      return JSON.parse(stored || 'null');
    } catch {
      return null;
    }
  }

  function setSetting(key: string, value: unknown): void {
    statements.stmtSetSetting.run(key, JSON.stringify(value ?? null), isoNow());
  }

  function getSettings(): WorkspaceSettings {
    const entries = Object.entries(DEFAULTS).map(([key, usual]) => [key, getSetting(key) ?? usual]);
    const optional = OPTIONAL_KEYS.map((key) => [key, getSetting(key)]).filter(([, value]) => value !== null);
    const settings = Object.fromEntries([...entries, ...optional]);
    return {
      ...settings,
      case_numbering: withNextNumber(readRecord(settings.case_numbering)),
      classifications: normalizeClassificationSettings(settings.classifications),
      export_folder_rules: normalizeExportFolderRuleSettings(settings.export_folder_rules),
    };
  }

  function getChosenSequence() {
    const { nextSeq, nextSeqYear } = readRecord(getSetting('case_numbering'));
    // Earlier versions kept no year with the number; the row's own time tells it.
    const savedAt = statements.stmtGetSetting.get('case_numbering')?.updated_at ?? 0;
    return { nextSeq, nextSeqYear: nextSeqYear ?? new Date(savedAt).getFullYear() };
  }

  function withNextNumber(stored: Readonly<Record<string, unknown>>): WorkspaceSettings['case_numbering'] {
    const { nextSeqYear } = getChosenSequence();
    const nextSeq = nextCaseSequence(normalizeCaseNumberingSettings({ ...stored, nextSeqYear }));
    return { ...stored, nextSeq, nextSeqYear: new Date().getFullYear() };
  }

  return { getMeta, setMeta, getSetting, setSetting, getSettings, getChosenSequence };
}
