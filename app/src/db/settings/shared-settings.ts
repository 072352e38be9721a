/*
 * Stores one setting by the rule of its key and carries the change to what depends on it:
 * investigators to the current user, teams to the investigator links, retention periods to the due
 * dates and the purge clock. The rules run inside one unaudited unit of work. The caller gets back
 * the normalised value and, where a second setting was rewritten, the key of that one.
 */
import { normalizeCaseNumberingSettings } from '../../shared/settings/case-numbering.ts';
import { normalizeFileNamingSettings } from '../../shared/settings/file-naming.ts';
import { validateRetentionSettings } from '../../shared/settings/retention.ts';
import {
  normalizeInvestigatorLinks,
  normalizeInvestigators,
  normalizeRosterEntries,
  normalizeTeams,
  type Team,
} from '../../shared/settings/roster.ts';
import { readRecord, readText } from '../../shared/values/read.ts';
import type { CaseLifecycle } from '../cases/case-lifecycle.ts';
import { createSweepClock } from '../cases/sweep-clock.ts';
import type { CaseUnit } from '../unit-of-work.ts';
import type { Settings } from './settings.ts';

export interface StoredSetting {
  /** The value after normalisation. */
  readonly value: unknown;
  /** The key of a second setting that had to follow the change. */
  readonly dependentKey?: string;
}

export interface SharedSettings {
  /**
   * Normalises and stores one setting, in one transaction with whatever depends on it. A key without a rule is stored
   * as given; so are `storage` and `updates`, whose rules need the host's files and services.
   */
  storeSharedSetting(key: string, value: unknown): StoredSetting;
}

type Needs = Pick<Settings, 'getSetting' | 'setSetting' | 'getChosenSequence'> &
  Pick<CaseLifecycle, 'recalculateAllRetentionDueDates'>;

export function createSharedSettings(
  unit: CaseUnit,
  { getSetting, setSetting, getChosenSequence, recalculateAllRetentionDueDates }: Needs,
): SharedSettings {
  const { pausePurging } = createSweepClock(unit);

  function store(key: string, value: unknown): StoredSetting {
    setSetting(key, value);
    return { value };
  }

  function storeByRule(key: string, value: unknown): StoredSetting {
    switch (key) {
      case 'case_numbering': {
        // A scheme without a next number keeps the stored one, which the page never sees.
        const scheme = readRecord(value);
        // `kept` is `false` when the scheme brings its own `nextSeq`, and spreading `false` adds
        // nothing. Otherwise number and year are taken over together, so that a number chosen in
        // an earlier year doesn't pass for one chosen now.
        const kept = scheme.nextSeq === undefined && getChosenSequence();
        return store(key, normalizeCaseNumberingSettings({ ...scheme, ...kept }));
      }
      case 'file_naming':
        return store(key, normalizeFileNamingSettings(value));
      case 'users':
        return store(key, normalizeRosterEntries(value));
      case 'current_user':
        return store(key, readText(value));
      case 'user_investigator_links':
        // Links are normalised against the teams stored at this moment, so new teams have to be
        // stored before the links that refer to them.
        return store(key, normalizeInvestigatorLinks(value, normalizeTeams(getSetting('teams'))));
      case 'investigators':
        return storeInvestigators(normalizeInvestigators(value));
      case 'teams':
        return storeTeams(normalizeTeams(value));
      case 'retention': {
        // Must be read before `store` overwrites it. No period, or 0, counts as infinity, so a
        // first period of 30 days pauses purging, as does a change from 90 to 30. Going from 30 to
        // 90, or to null, doesn't.
        const before = Number(readRecord(getSetting(key)).archived_to_purge_days) || Number.POSITIVE_INFINITY;
        const periods = validateRetentionSettings(value);
        const stored = store(key, periods);
        recalculateAllRetentionDueDates(); // The sweep reads the due dates, not the periods.
        if ((periods.archived_to_purge_days ?? before) < before)
          pausePurging('the purge period was set or shortened');
        return stored;
      }
      default:
        return store(key, value);
    }
  }

  function storeInvestigators(names: readonly string[]): StoredSetting {
    setSetting('investigators', names);
    const currentUser = readText(getSetting('current_user'));
    // A current user who is still on the list stays, and where none is set none is chosen.
    // Otherwise the first name takes over: with Ann and Bob stored, a current user Cem becomes
    // Ann.
    if (!currentUser || names.includes(currentUser)) return { value: names };
    setSetting('current_user', names[0] ?? '');
    return { value: names, dependentKey: 'current_user' };
  }

  function storeTeams(teams: readonly Team[]): StoredSetting {
    setSetting('teams', teams);
    const before = readRecord(getSetting('user_investigator_links'));
    const after = normalizeInvestigatorLinks(before, teams);
    // Compared as JSON text, so a mere difference in the order of keys also counts as a change,
    // and the links are then written and reported.
    if (JSON.stringify(after) === JSON.stringify(before)) return { value: teams };
    setSetting('user_investigator_links', after);
    return { value: teams, dependentKey: 'user_investigator_links' };
  }

  return {
    storeSharedSetting: (key, value) =>
      unit.unaudited('The caller writes the audit row, for those settings that have one.', () =>
        storeByRule(key, value),
      ),
  };
}
