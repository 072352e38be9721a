/**
 * Releases are described by one JSON file on an HTTPS server. The request carries nothing about this installation.
 *
 *   { "releases": [{
 *       "id": "r12", "name": "…", "version": "1.2.0", "notes": "…", "publishedAt": "2027-01-31T09:00:00Z",
 *       "channel": "stable", "platform": "windows-x64",
 *       "files": [{ "name": "Setup.exe", "url": "https://…", "size": 1234, "checksum": "sha256:…", "secured": true }]
 *   }] }
 *
 * A release without `platform` serves every platform. One without `channel` serves both, or only beta if its version
 * is a prerelease.
 */
import { text } from 'node:stream/consumers';
import type { ReleaseFileSummary, ReleaseSummary, UpdateChannel } from '../shared/settings/update-status.ts';
import { readList, readRecord, readText } from '../shared/values/read.ts';
import { httpsGet, limitBytes } from './https-get.ts';
import { updateRefused } from './refusal.ts';
import { compareReleaseVersions, isPrerelease } from './update-version.ts';

export interface ReleaseQuery {
  readonly currentVersion: string;
  readonly platform: string;
  readonly channel: UpdateChannel;
}

export interface ReleaseFile extends ReleaseFileSummary {
  readonly url: string;
}

export interface ReleaseRecord extends ReleaseSummary {
  readonly files: readonly ReleaseFile[];
}

export interface ReleaseAnswer {
  /** One of `RELEASE_CODES`, or the HTTP status of a failed request; null when nothing is published. */
  readonly status: number | null;
  readonly release: ReleaseRecord | null;
}

export interface ReleaseService {
  /** False in a build that names no address; `findNewestRelease` must not be called then. */
  readonly isSetUp: boolean;
  findNewestRelease(query: ReleaseQuery, signal: AbortSignal): Promise<ReleaseAnswer>;
}

/** Saved with each check. The first two tell whether the request started, the others what it found. */
export const RELEASE_CODES = { STARTED: 0, NOT_SET_UP: 1, UPDATE_AVAILABLE: 2, NO_UPDATE: 3 } as const;

export const releaseCodeName = (code: number | null): string | null =>
  Object.entries(RELEASE_CODES).find(([, known]) => known === code)?.[0] ?? null;

const MAX_DESCRIPTION_BYTES = 4 * 1024 * 1024;

export const createReleaseService = (releasesUrl: string): ReleaseService => ({
  isSetUp: releasesUrl !== '',
  async findNewestRelease(query, signal) {
    const response = await httpsGet(releasesUrl, { signal });
    if (response.statusCode !== 200) {
      response.destroy();
      return { status: response.statusCode ?? 0, release: null };
    }
    const body = await text(limitBytes(response, MAX_DESCRIPTION_BYTES, unreadable()));
    return pickNewest(parseReleases(body), query);
  },
});

const unreadable = () =>
  updateRefused('The update service sent a description of releases that could not be read.');

function parseReleases(body: string): readonly unknown[] {
  let releases: unknown;
  try {
    releases = readRecord(JSON.parse(body)).releases;
  } catch {
    throw unreadable();
  }
  if (!Array.isArray(releases)) throw unreadable();
  return releases;
}

/** A malformed version throws: skipping that release would report an outdated installation as up to date. */
function pickNewest(
  described: readonly unknown[],
  { currentVersion, platform, channel }: ReleaseQuery,
): ReleaseAnswer {
  const isOnChannel = (release: ReleaseRecord) =>
    release.channel
      ? release.channel.toLowerCase() === channel
      : channel === 'beta' || !isPrerelease(release.version);
  const [newest] = described
    .filter((release) => ['', platform].includes(readText(readRecord(release).platform).toLowerCase()))
    .map(normalizeRelease)
    .filter(isOnChannel)
    .sort((one, other) => compareReleaseVersions(other.version, one.version));
  if (!newest) return { status: null, release: null };
  const isNewer = compareReleaseVersions(newest.version, currentVersion) > 0;
  return { status: isNewer ? RELEASE_CODES.UPDATE_AVAILABLE : RELEASE_CODES.NO_UPDATE, release: newest };
}

const textOrNull = (value: unknown): string | null => readText(value) || null;

export function normalizeRelease(described: unknown): ReleaseRecord {
  const { id, name, version, notes, publishedAt, channel, files } = readRecord(described);
  return {
    id: textOrNull(id),
    name: textOrNull(name),
    version: textOrNull(version),
    notes: readText(notes),
    publishedAt: textOrNull(publishedAt),
    channel: textOrNull(channel),
    files: readList(files)
      .map(normalizeReleaseFile)
      .filter(({ url }) => url),
  };
}

function normalizeReleaseFile(described: unknown): ReleaseFile {
  const { id, name, url, size, checksum, secured, extension, releaseId } = readRecord(described);
  return {
    id: textOrNull(id),
    name: textOrNull(name),
    url: readText(url),
    size: Number(readText(size)) || 0,
    checksum: textOrNull(checksum),
    secured: secured === true,
    extension: textOrNull(extension),
    releaseId: textOrNull(releaseId),
  };
}
