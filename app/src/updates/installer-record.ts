import { lstatSync } from 'node:fs';
import { basename, join } from 'node:path';
import { normalizeThumbprint } from '../security/windows-authenticode.ts';
import { APP_PRODUCT_NAME } from '../shared/app-meta.ts';
import type { DownloadedInstallerRecord, UpdateCheckResult } from '../shared/settings/update-status.ts';
import { readRecord, readText } from '../shared/values/read.ts';
import { isDescendantPath } from '../utils/files/index.ts';
import { getQelTempRoot } from '../utils/qel-temp-root.ts';
import { parseChecksum } from './checksum.ts';

export const updatesFolder = (): string => join(getQelTempRoot(), APP_PRODUCT_NAME, 'updates');

export const isAllowedInstallerName = (name: string): boolean => /\.(exe|msi)$/i.test(name);

/** Whether the path names an installer in the updates folder. No other file is launched or deleted. */
export const isSafeUpdateFilePath = (filePath: string): boolean => installerSize(filePath) !== null;

function installerSize(filePath: string): number | null {
  if (!isAllowedInstallerName(filePath) || !isDescendantPath(updatesFolder(), filePath)) return null;
  try {
    const stats = lstatSync(filePath);
    return stats.isFile() ? stats.size : null;
  } catch {
    return null;
  }
}

/** Reads a stored record. Returns null unless its file is a non-empty installer in this user's updates folder. */
export function normalizeDownloadedInstallerMeta(stored: unknown): DownloadedInstallerRecord | null {
  const given = readRecord(stored);
  const textOf = (key: keyof DownloadedInstallerRecord) => readText(given[key]) || null;
  const filePath = readText(given.filePath);
  const sizeOnDisk = installerSize(filePath);
  if (!sizeOnDisk) return null;
  const checksum = parseChecksum([textOf('checksumAlgorithm'), textOf('checksum')].filter(Boolean).join(':'));
  return {
    filePath,
    fileName: textOf('fileName') ?? basename(filePath),
    downloadedAt: textOf('downloadedAt'),
    size: Number(textOf('size')) || sizeOnDisk,
    releaseVersion: textOf('releaseVersion'),
    releaseId: textOf('releaseId'),
    checksumAlgorithm: checksum?.algorithm ?? null,
    checksum: checksum?.digest ?? null,
    signerThumbprint: normalizeThumbprint(given.signerThumbprint) || null,
    signerSubject: textOf('signerSubject'),
    signingPolicyVersion: Number(textOf('signingPolicyVersion')) || null,
    productVersion: textOf('productVersion'),
    updateAllowed: given.updateAllowed === true,
  };
}

/** Compares release id, version and checksum where both sides have one. At least one must be comparable. */
export function releaseMatchesDownloadedInstaller(
  record: DownloadedInstallerRecord,
  check: UpdateCheckResult,
): boolean {
  const published = check.installerFile?.checksum;
  const comparable = [
    [record.releaseId, check.release?.id],
    [record.releaseVersion, check.latestVersion],
    [record.checksum, published && (parseChecksum(published)?.digest ?? 'invalid')],
  ].filter(([recorded, offered]) => recorded && offered);
  return comparable.length > 0 && comparable.every(([recorded, offered]) => recorded === offered);
}

/** Whether the check offers the release that the record's file was downloaded for. */
export const isDownloadedInstallerAuthorized = (
  record: DownloadedInstallerRecord,
  check: UpdateCheckResult | null,
): boolean =>
  record.updateAllowed && !!check?.updateAllowed && releaseMatchesDownloadedInstaller(record, check);
