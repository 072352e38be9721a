import type { ReleaseSummary, UpdateChannel } from '../shared/settings/update-status.ts';
import { readText } from '../shared/values/read.ts';
import { updateRefused } from './refusal.ts';

/** A version by Semantic Versioning 2.0.0. Numbers stay text, so that any size compares exactly. */
export interface ParsedReleaseVersion {
  readonly text: string;
  readonly core: readonly string[];
  readonly prerelease: readonly string[];
}

const NUMBER = '(?:0|[1-9]\\d*)';
const CORE = `(${NUMBER}\\.${NUMBER}\\.${NUMBER})`;
const IDENTIFIERS = '[0-9A-Za-z-]+(?:\\.[0-9A-Za-z-]+)*';
const RELEASE_VERSION = new RegExp(`^${CORE}(?:-(${IDENTIFIERS}))?(?:\\+${IDENTIFIERS})?$`);
const PRODUCT_VERSION = new RegExp(`^${CORE}(?:\\.0+)?$`);

export function parseReleaseVersion(value: unknown): ParsedReleaseVersion | null {
  const [text, core, identifiers] = RELEASE_VERSION.exec(readText(value)) ?? [];
  const prerelease = identifiers?.split('.') ?? [];
  if (!text || !core || prerelease.some((identifier) => /^0\d+$/.test(identifier))) return null;
  return { text, core: core.split('.'), prerelease };
}

export const isPrerelease = (version: unknown): boolean =>
  Boolean(parseReleaseVersion(version)?.prerelease.length);

/** Returns 1 when `left` is newer, -1 when it is older, and 0 for equal precedence. */
export function compareReleaseVersions(left: unknown, right: unknown): number {
  const [one, other] = [parseReleaseVersion(left), parseReleaseVersion(right)];
  if (!one || !other) {
    throw updateRefused('Update release versions must use semantic version format (for example, 0.9.109).');
  }
  return Math.sign(compareLists(one.core, other.core) || comparePrerelease(one.prerelease, other.prerelease));
}

/** A release, whose list is empty, ranks above each of its prereleases. */
const comparePrerelease = (left: readonly string[], right: readonly string[]): number =>
  left.length && right.length ? compareLists(left, right) : right.length - left.length;

function compareLists(left: readonly string[], right: readonly string[]): number {
  for (const [index, identifier] of left.entries()) {
    const other = right[index];
    if (other === undefined) return 1;
    if (identifier !== other) return compareIdentifiers(identifier, other);
  }
  return left.length - right.length;
}

/** For two different identifiers. Numbers rank below words; of two numbers, the longer one is larger. */
function compareIdentifiers(left: string, right: string): number {
  const [isLeftNumber, isRightNumber] = [/^\d+$/.test(left), /^\d+$/.test(right)];
  if (isLeftNumber !== isRightNumber) return isLeftNumber ? -1 : 1;
  if (isLeftNumber && left.length !== right.length) return left.length - right.length;
  return left < right ? -1 : 1;
}

/** Refuses a downgrade and a reinstallation. Returns the candidate, trimmed. */
export function assertForwardReleaseVersion(candidate: unknown, current: string): string {
  const version = readText(candidate);
  if (compareReleaseVersions(version, current) > 0) return version;
  throw updateRefused(`Release ${version} is not newer than installed version ${current}.`);
}

/** MAJOR.MINOR.PATCH, or null. A fourth component must be zero. */
export const normalizeWindowsProductVersion = (value: unknown): string | null =>
  PRODUCT_VERSION.exec(readText(value))?.[1] ?? null;

/** Keeps an older, properly signed installer from being passed off as the new release. */
export function assertInstallerProductVersion(
  productVersion: string,
  expectedVersion: string | null,
  currentVersion: string,
): string {
  const version = normalizeWindowsProductVersion(productVersion);
  if (!version || version !== parseReleaseVersion(expectedVersion)?.core.join('.')) {
    throw updateRefused('Downloaded installer ProductVersion did not match the published release version.');
  }
  assertForwardReleaseVersion(expectedVersion, currentVersion);
  return version;
}

/** A release that names no channel is accepted on both. */
export function assertReleaseChannel(
  release: Pick<ReleaseSummary, 'channel' | 'version'>,
  requested: UpdateChannel,
): void {
  const published = release.channel?.toLowerCase();
  if (published && published !== requested) {
    throw updateRefused(`Update release channel ${published} did not match requested channel ${requested}.`);
  }
  if (requested === 'stable' && isPrerelease(release.version)) {
    throw updateRefused('A prerelease update cannot be offered on the stable channel.');
  }
}
