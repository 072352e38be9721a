import type { FirstSignIn } from '../../src/shared/channels/access.ts';
import { readRecord, readText } from '../../src/shared/values/read.ts';
import { perform } from './operations.ts';
import { currentSession } from './session.ts';

/** Holds the first administrator from set-up until they have been added to the investigators. */
const FIRST_ADMINISTRATOR_KEY = 'qel_initial_setup_investigator';

export function rememberFirstAdministrator({ initialSetup }: FirstSignIn['session']): void {
  localStorage.setItem(FIRST_ADMINISTRATOR_KEY, JSON.stringify(initialSetup));
}

/** Adds the first administrator to the investigators, once, at their own sign-in. */
export async function associateInitialSetupInvestigator(
  settings: Readonly<Record<string, unknown>>,
  isCurrent: () => boolean,
): Promise<void> {
  const { userId, username, displayName } = readMarker();
  if (!username || username !== nameOf(currentSession()?.username)) return;
  if (!readRecord(settings.user_investigator_links)[userId]) {
    const link = { userId, displayName, enabled: true, accountActive: true, teamId: '' };
    await perform('setUserInvestigatorAssociation', link, { isCurrent });
  }
  if (isCurrent()) localStorage.removeItem(FIRST_ADMINISTRATOR_KEY);
}

const nameOf = (username: unknown): string => readText(username).toLowerCase();

function readMarker() {
  let marker: unknown;
  try {
    marker = JSON.parse(localStorage.getItem(FIRST_ADMINISTRATOR_KEY) ?? 'null');
  } catch {
    // An unreadable marker counts as absent.
  }
  const { userId, username, displayName } = readRecord(marker);
  return { userId: Number(userId), username: nameOf(username), displayName: readText(displayName) };
}
