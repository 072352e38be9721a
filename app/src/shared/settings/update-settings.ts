/*
 * Turns stored update settings of unknown shape into a complete record that the rest of the
 * program can rely on. The stored value is read as a record first, and small local readers then
 * take the texts and numbers from it by name. The installer's entry goes to a reader that the
 * caller passes in, and what that returns sets the type of the member.
 */
import { readNumber, readRecord, readText } from '../values/read.ts';

/** The update preferences and what the last check found. */
export interface UpdateSettings<Installer> {
  /**
   * On unless exactly `false` was stored, so a missing member leaves it on.
   */
  readonly autoCheck: boolean;
  /**
   * Beta in whichever letter case is kept; any other stored text is read as stable.
   */
  readonly channel: 'stable' | 'beta';
  readonly lastCheckedAt: string | null;
  readonly lastResultState: string;
  readonly lastResultMessage: string | null;
  readonly latestVersion: string | null;
  readonly latestPublishedAt: string | null;
  readonly checkedVersion: string | null;
  readonly checkedPlatform: string | null;
  readonly checkedChannel: string | null;
  readonly lastStartCode: number | null;
  readonly lastStartCodeName: string | null;
  readonly lastRawStatus: number | null;
  readonly lastRawStatusName: string | null;
  readonly lastDownloadedInstaller: Installer | null;
}

/** The caller supplies the reader of the installer's record, because that needs file access. */
export function normalizeUpdateSettings<Installer>(
  stored: unknown,
  readInstaller: (stored: unknown) => Installer | null,
): UpdateSettings<Installer> {
  const given = readRecord(stored);
  // An empty text becomes null, which is also what lets `??` below turn an empty `lastResultState`
  // into 'idle'.
  const textOf = (key: keyof UpdateSettings<Installer>) => readText(given[key]) || null;
  const numberOf = (key: keyof UpdateSettings<Installer>) => readNumber(given[key]);
  return {
    autoCheck: given.autoCheck !== false,
    channel: readText(given.channel).toLowerCase() === 'beta' ? 'beta' : 'stable',
    lastCheckedAt: textOf('lastCheckedAt'),
    lastResultState: textOf('lastResultState') ?? 'idle',
    lastResultMessage: textOf('lastResultMessage'),
    latestVersion: textOf('latestVersion'),
    latestPublishedAt: textOf('latestPublishedAt'),
    checkedVersion: textOf('checkedVersion'),
    checkedPlatform: textOf('checkedPlatform'),
    checkedChannel: textOf('checkedChannel'),
    lastStartCode: numberOf('lastStartCode'),
    lastStartCodeName: textOf('lastStartCodeName'),
    lastRawStatus: numberOf('lastRawStatus'),
    lastRawStatusName: textOf('lastRawStatusName'),
    lastDownloadedInstaller: readInstaller(given.lastDownloadedInstaller),
  };
}
