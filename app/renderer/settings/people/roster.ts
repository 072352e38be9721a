import {
  type InvestigatorLink,
  normalizeInvestigatorLinks,
  normalizeInvestigators,
  normalizeTeams,
  type Team,
} from '../../../src/shared/settings/roster.ts';
import { readId, readRecord } from '../../../src/shared/values/read.ts';
import { isoNow } from '../../../src/shared/values/time.ts';
import { changeSetting, changeSettingOrThrow } from '../../page/change-setting.ts';
import type { PageState } from '../../page/state.ts';

declare module '../../page/operations.ts' {
  interface PageOperations {
    setUserInvestigatorAssociation: typeof setUserInvestigatorAssociation;
  }
}

type Settings = PageState['settings'];

/** How a sign-in account stands among the investigators. */
export interface InvestigatorAssociation {
  /** `manual`: the account has no link, but its display name is on the list of plain names. */
  readonly source: 'linked' | 'manual' | null;
  /** Cases can be assigned to the user. */
  readonly enabled: boolean;
  readonly teamId?: string;
  readonly teamName?: string;
}

/** Members that are left out stay as they are stored. */
interface AssociationChange {
  readonly userId: number;
  readonly displayName?: string;
  readonly enabled?: boolean;
  readonly accountActive?: boolean;
  readonly teamId?: string;
}

const NO_LINK = { displayName: '', enabled: false, accountActive: true, teamId: '' };

export const getConfiguredTeams = (settings: Settings): readonly Team[] => normalizeTeams(settings.teams);

export const isConfiguredTeam = (settings: Settings, teamId: string): boolean =>
  getConfiguredTeams(settings).some(({ id }) => id === teamId);

/** By user id. */
export const getInvestigatorLinks = (settings: Settings): Readonly<Record<string, InvestigatorLink>> =>
  normalizeInvestigatorLinks(settings.user_investigator_links, getConfiguredTeams(settings));

export function getUserInvestigatorAssociation(
  settings: Settings,
  userId: number,
  displayName: string,
): InvestigatorAssociation {
  const link = getInvestigatorLinks(settings)[userId];
  if (link) return { source: 'linked', ...link };
  const isManual = normalizeInvestigators(settings.investigators).includes(displayName.trim());
  return { source: isManual ? 'manual' : null, enabled: isManual };
}

/** Writes a user's link; a user who is neither assignable nor in a team has none. Throws if it isn't stored. */
export async function setUserInvestigatorAssociation(
  { userId, ...change }: AssociationChange,
  { isCurrent }: { readonly isCurrent: () => boolean } = { isCurrent: () => true },
): Promise<unknown> {
  if (!readId(userId)) throw new Error('A valid login user is required.');
  return changeSettingOrThrow('user_investigator_links', (stored, settings) => {
    if (!isCurrent()) return undefined;
    const { [userId]: before, ...others } = readRecord(stored);
    const link = { ...NO_LINK, ...readRecord(before), ...change, updatedAt: isoNow() };
    if (link.enabled && !link.displayName.trim()) {
      throw new Error('A display name is required for case assignment.');
    }
    if (change.teamId && !isConfiguredTeam(settings, change.teamId)) {
      throw new Error('Select a valid team for this login user.');
    }
    return link.enabled || link.teamId ? { ...others, [userId]: link } : others;
  });
}

/** Returns whether a name was removed; a failure shows a toast. */
export const removeInvestigatorName = (name: string): Promise<boolean> =>
  changeSetting('investigators', 'Removing the investigator', (stored) => {
    const names = normalizeInvestigators(stored);
    return names.includes(name) ? names.filter((one) => one !== name) : undefined;
  });
