import {
  buildDefaultExportFolderRules,
  isLegacyDefaultExportFolderRules,
} from '../../shared/document-types.ts';
import { readList, readRecord, readText } from '../../shared/values/read.ts';
import { DEFAULT_CLASSIFICATIONS } from '../schema/default-settings.ts';

export interface Classification {
  readonly label: string;
  readonly code: string;
  readonly desc: string;
}

/** The stored classifications with clean codes, the first of each code, and the defaults that they lack. */
export function normalizeClassificationSettings(stored: unknown): Classification[] {
  const byCode = new Map<string, Classification>();
  for (const entry of [...readList(stored), ...DEFAULT_CLASSIFICATIONS]) {
    const { label, code: given, desc } = readRecord(entry);
    const code = readText(given).toUpperCase();
    if (!code || byCode.has(code)) continue;
    byCode.set(code, { label: readText(label) || code, code, desc: readText(desc) });
  }
  return [...byCode.values()];
}

/** The stored export folders in their present form; the default ones for none, and for those of earlier versions. */
export function normalizeExportFolderRuleSettings(stored: unknown): readonly object[] {
  const rules = readList(stored).map((entry) => {
    const rule = readRecord(entry);
    const isOldRoot = !rule.parentId && readText(rule.name).toLowerCase() === 'evidence';
    const accepts = [rule.accepts].flat().filter(Boolean);
    return { ...rule, ...(isOldRoot ? { name: 'Files' } : {}), accepts: accepts.length ? accepts : ['all'] };
  });
  return rules.length && !isLegacyDefaultExportFolderRules(rules) ? rules : buildDefaultExportFolderRules();
}
