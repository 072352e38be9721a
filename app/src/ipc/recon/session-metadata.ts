/** What a package says of a reconstruction session in JSON, for programs that read it. */
import { basename } from 'node:path';
import type { ReconEventSummary } from '../../db/recon/event-reports.ts';
import type { PackageEntry } from '../../shared/packages/manifest.ts';
import type { ReconClip, ReconSession, ReconSource } from '../../shared/recon/recon-records.ts';
import { normalizeSha256 } from '../../shared/values/hash.ts';
import type { VerifiedReconMapClip } from './map-clips.ts';

/** An original with its copy in the package. */
export interface PackagedAsset<Asset> {
  readonly asset: Asset;
  readonly entry: PackageEntry;
}

/** Where a package holds the picture of a locked map and the record of what it shows. */
export interface PackagedMapFiles {
  readonly imagePath: string;
  readonly scenePath: string;
}

export interface PackagedMapClip {
  readonly clip: VerifiedReconMapClip;
  readonly files: PackagedMapFiles;
}

export interface EventsCsv extends PackageEntry {
  readonly eventCount: number;
}

export const RECON_PACKAGE_FORMAT_VERSION = 2;

/** The name of the file that the user selected. A restore stores it under its hash, so the path may not tell. */
export const selectedNameOf = ({ originalName, filePath }: ReconSource | ReconClip): string =>
  basename(originalName?.trim() || filePath);

export function buildReconSessionMetadata({
  session: { viewStateJson, ...session },
  sources,
  clips,
  mapClips,
  events,
  eventsCsv,
}: {
  readonly session: ReconSession;
  readonly sources: readonly PackagedAsset<ReconSource>[];
  readonly clips: readonly PackagedAsset<ReconClip>[];
  readonly mapClips: readonly PackagedMapClip[];
  readonly events: ReconEventSummary;
  readonly eventsCsv: EventsCsv;
}) {
  return {
    formatVersion: RECON_PACKAGE_FORMAT_VERSION,
    session,
    sources: sources.map(({ asset, entry }) => ({
      id: asset.id,
      category: asset.category,
      sourceName: asset.sourceName || basename(asset.filePath),
      ...describeFile(asset, entry),
      eventCount: asset.eventCount,
      timeZone: asset.timeZone, // An assumption, without which the events' times can't be checked.
      timeOffsetSeconds: asset.timeOffsetSeconds,
      activeStart: asset.activeStart,
      activeEnd: asset.activeEnd,
    })),
    clips: clips.map(({ asset, entry }) => ({
      id: asset.id,
      label: asset.label,
      ...describeFile(asset, entry),
      durationMs: asset.durationMs,
      clipStartAt: asset.clipStartAt,
      clipEndAt: asset.clipEndAt,
      trimInMs: asset.trimInMs,
      trimOutMs: asset.trimOutMs,
      isPinned: asset.isPinned,
      notes: asset.notes,
      createdAt: asset.createdAt,
      updatedAt: asset.updatedAt,
    })),
    mapClips: mapClips.map(describeMapClip),
    eventCount: events.total,
    includedEventCount: events.included,
    reconstructedEvents: eventsCsv,
  };
}

const describeFile = (asset: ReconSource | ReconClip, { relativePath }: PackageEntry) => ({
  originalName: selectedNameOf(asset),
  exportedPath: relativePath,
  fileSize: asset.fileSize,
  sha256: normalizeSha256(asset.fileHash),
});

const describeMapClip = ({ clip, files }: PackagedMapClip) => {
  const { artifact, snapshot } = clip;
  const { supported, reason } = snapshot.displayGeometry;
  return {
    id: clip.id,
    label: clip.label,
    workspaceId: artifact.workspaceId,
    workspaceName: clip.workspaceName,
    durationMs: clip.durationMs,
    clipStartAt: clip.clipStartAt,
    clipEndAt: clip.clipEndAt,
    isPinned: clip.isPinned,
    lockedAt: artifact.createdAt,
    artifactSizeBytes: snapshot.sizeBytes,
    displayGeometry: { supported, reason },
    artifactReference: {
      type: 'incident_map_artifact',
      artifactId: artifact.id,
      sha256: snapshot.sha256,
      exportedImagePath: files.imagePath,
      exportedScenePath: files.scenePath,
    },
    createdAt: clip.createdAt,
    updatedAt: clip.updatedAt,
  };
};
