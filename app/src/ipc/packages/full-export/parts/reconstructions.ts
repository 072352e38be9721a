/*
 * Packs the timeline reconstructions in stages: the events of every session, then the maps, logs,
 * videos and metadata of each, then one index, and last the PDF summaries. After the events a
 * check compares the latest change with the one noted when the case was read; a difference raises
 * an error with a code of its own, by which the caller can tell that the export should begin
 * again. The folder claimed for a session while its events are read is passed on through all later
 * stages. Each file written or copied leaves an entry in the shared list.
 */
import { posix } from 'node:path';
import { codeOf, QelError } from '../../../../shared/errors.ts';
import type { PackageEntry, ReconEntry } from '../../../../shared/packages/manifest.ts';
import type { ReconClip, ReconSession, ReconSource } from '../../../../shared/recon/recon-records.ts';
import { safeName } from '../../../../shared/safe-name.ts';
import { flagsOf } from '../../../../utils/files/index.ts';
import { jobRunner } from '../../../../utils/job-worker.ts';
import { toStorableName } from '../../../../utils/storage/managed-names.ts';
import { fitPackageFolderName, packageReserve } from '../../../outputs/entries/package-names.ts';
import { collectVerifiedReconMapClips } from '../../../recon/map-clips.ts';
import type { ReconJobs } from '../../../recon/recon-jobs.ts';
import {
  buildReconSessionMetadata,
  type EventsCsv,
  type PackagedAsset,
  type PackagedMapClip,
  RECON_PACKAGE_FORMAT_VERSION,
  selectedNameOf,
} from '../../../recon/session-metadata.ts';
import { buildReconSessionSummaryHtml, type ReconSummary } from '../../../recon/session-summary.ts';
import { caseDatabaseFile } from '../../../workspace/encryption/case-db-security.ts';
import { failDocument, printPackagePdf } from '../documents.ts';
import type { PackageBuild, PackagePart } from '../export-state.ts';
import { createMapClipFiles, mapClipReserve } from './reconstruction-maps.ts';

const FOLDER = 'Timeline Recon';
/**
 * Thrown by readSessions and looked for by hasReconstructionChanged, which tells this failure from
 * all others.
 */
const CHANGED = 'PACKAGE_RECON_CHANGED';
const runReconJob = jobRunner<ReconJobs>('recon-job-worker.js');

/** Each timeline reconstruction in a folder of its own: its originals, all its events, and a summary. */
export const reconstructions: PackagePart = {
  originalsToCopy: ({ retained }) => retained.files.recon.map(({ sourcePath }) => sourcePath),

  async add(build) {
    if (!build.requested.recon) return;
    build.emitProgress('Exporting Timeline Reconstruction');
    // The error for a changed case passes through this handler too. It is later looked for in the
    // cause of the failure, so the handler has to keep the first error there.
    await addSessions(build).catch(
      failDocument('Timeline Reconstruction', 'Timeline Reconstruction package export failed.'),
    );
  },
};

/** Whether an export has failed only because its case has to be read again. */
export const hasReconstructionChanged = (failure: unknown): boolean =>
  failure instanceof Error && codeOf(failure.cause) === CHANGED && !flagsOf(failure).cleanupIncomplete;

/** All that the package says of a session, and the folder where its events are already. */
interface ReadSession extends Pick<ReconSummary, 'session' | 'mapClips' | 'events'> {
  /**
   * Logs and videos keep the names they got while being read. The room for the folder was reckoned
   * with those names, so the copying must use the same ones.
   */
  readonly logs: readonly NamedAsset<ReconSource>[];
  readonly videos: readonly NamedAsset<ReconClip>[];
  readonly folder: string;
  readonly eventsCsv: EventsCsv;
}

/**
 * The summary takes plain records, so sources and clips repeat the assets of logs and videos
 * without their package names.
 */
interface PackagedSession extends ReadSession, Pick<ReconSummary, 'sources' | 'clips'> {
  readonly metadataPath: string;
}

/**
 * The events are too many to be read with the rest of the case, so they are written first. If anyone has changed a
 * reconstruction since, the export begins again. The copies, which take long, come afterwards.
 */
async function readSessions(build: PackageBuild): Promise<ReadSession[]> {
  const { guard, bundle, retained } = build;
  const caseId = bundle.case.id;
  const sessions: ReadSession[] = [];
  for (const session of guard.db.listReconSessions(caseId)) sessions.push(await readSession(build, session));
  // Compared only after the last session, so that a change during any of the reads is noticed. A
  // check before the loop, or for the first session alone, would let the CSV files come from
  // different states of the case.
  if (guard.db.getLatestReconChangeId(caseId) !== retained.records.recon) {
    throw new QelError(CHANGED, 'Somebody is changing them. Leave them out, or try again later.');
  }
  return sessions;
}

/**
 * The order matters: the index needs the metadata path of every session, and the summaries need
 * the sessions complete.
 */
async function addSessions(build: PackageBuild): Promise<void> {
  const { bundle, payload } = build;
  const caseId = bundle.case.id;
  const packaged: PackagedSession[] = [];
  // Made once for all sessions, since it remembers which maps are packed already.
  const addMap = createMapClipFiles(build);
  for (const read of await readSessions(build)) packaged.push(await addSession(build, read, addMap));

  // The counts come from the same lists that were packed, except that of the events, which comes
  // from the job that summarized them.
  const sessions = packaged.map(({ session, metadataPath, sources, clips, mapClips, events, eventsCsv }) => ({
    id: session.id,
    title: session.title,
    metadataPath,
    sourceCount: sources.length,
    clipCount: clips.length,
    mapClipCount: mapClips.length,
    eventCount: events.total,
    reconstructedEvents: eventsCsv,
  }));
  const index = { formatVersion: RECON_PACKAGE_FORMAT_VERSION, caseId, sessions };
  const path = payload.claimFile(FOLDER, 'recon_index.json');
  record(build, 'recon_index', await writeJson(build, path, index, 'Timeline Reconstruction export index'));

  for (const [done, session] of packaged.entries()) {
    build.emitProgress(`Rendering Timeline Reconstruction ${done + 1} of ${packaged.length}`);
    await addSummary(build, session);
  }
}

function record(
  { contents }: PackageBuild,
  type: ReconEntry['type'],
  entry: PackageEntry & Partial<ReconEntry>,
): void {
  contents.reconEntries.push({ type, ...entry });
}

const writeJson = ({ payload }: PackageBuild, path: string, content: object, label: string) =>
  payload.write(path, JSON.stringify(content, null, 2), label);

const storableTitleOf = ({ title }: ReconSession): string =>
  toStorableName(title || 'Reconstruction', 'Reconstruction');

/**
 * Writes the events of one session and settles its folder. Everything that will lie in the folder
 * has to be named first, because the longest of these names decides how long the folder's own name
 * may be.
 */
async function readSession(build: PackageBuild, session: ReconSession): Promise<ReadSession> {
  const { payload } = build;
  const { db, dataDir } = build.guard;
  const { id: sessionId } = session;
  const title = storableTitleOf(session);
  const eventsName = `${title}_Reconstructed_Events.csv`;
  const logs = db.listReconSources(sessionId).map(nameAsset('SRC'));
  const videos = db.listReconClips(sessionId).map(nameAsset('CLIP'));
  const mapClips = await collectVerifiedReconMapClips(db, dataDir, sessionId);
  // The largest room that any file below needs, subfolders included. The two fixed names keep the
  // list from being empty, where Math.max would give minus infinity. A new kind of file in this
  // folder has to be added here, or its path may grow too long.
  const reserve = Math.max(
    ...[eventsName, summaryNameOf(session)].map((file) => packageReserve({ file })),
    ...logs.map(({ name: file }) => packageReserve('Sources', { file })),
    ...videos.map(({ name: file }) => packageReserve('Video Clips', { file })),
    ...mapClips.map(mapClipReserve),
  );
  // The ID in the prefix keeps sessions with the same title apart, as in 'SESSION-1_Night_Day'.
  const prefix = `SESSION-${sessionId}_`;
  const name = fitPackageFolderName({ directory: FOLDER, prefix, name: title, reserve });
  // Later paths are built on the claimed folder and not on the name asked for.
  const folder = payload.claimFolder(posix.join(FOLDER, name));

  // Both jobs run in a worker and get the details of the database file instead of the open
  // connection.
  const request = { ...caseDatabaseFile(db), sessionId };
  // The payload hands the job a path to write to, so the rows go straight to a file and the whole
  // CSV needn't pass through this process as one value.
  const eventsCsv = await payload.writeBy(
    payload.claimFile(folder, eventsName),
    (path) => runReconJob('writeEventsCsv', { ...request, sources: logs.map(assetOf), path }, build.job),
    `${labelOf(session)} normalized events CSV`,
  );
  record(build, 'recon_events_csv', { sessionId, ...eventsCsv });

  // The totals are read apart from the CSV. A change between the two is caught by the check in
  // readSessions, so the rows and the totals agree in an export that goes on.
  const events = await runReconJob('summarizeEvents', request, build.job);
  return { session, logs, videos, mapClips, folder, eventsCsv, events };
}

async function addSession(
  build: PackageBuild,
  read: ReadSession,
  addMap: ReturnType<typeof createMapClipFiles>,
): Promise<PackagedSession> {
  const { session, logs, videos, mapClips, folder, events, eventsCsv } = read;
  const packagedMapClips: PackagedMapClip[] = [];
  // One clip after another, never in parallel, because the function finds a map packed before only
  // once that call has ended.
  for (const clip of mapClips) packagedMapClips.push({ clip, files: await addMap(clip, folder) });
  const packagedSources = await copyAssets(build, 'source', logs, `${folder}/Sources`);
  const packagedClips = await copyAssets(build, 'clip', videos, `${folder}/Video Clips`);
  // The metadata names the places where the files ended up, so it can be built only after the
  // maps, logs and videos are in the package.
  const metadata = buildReconSessionMetadata({
    session,
    sources: packagedSources,
    clips: packagedClips,
    mapClips: packagedMapClips,
    events,
    eventsCsv,
  });
  const metadataPath = build.payload.claimFile(folder, `${storableTitleOf(session)}_metadata.json`);
  const entry = await writeJson(build, metadataPath, metadata, `${labelOf(session)} metadata`);
  record(build, 'recon_metadata', { sessionId: session.id, ...entry });
  return { ...read, sources: logs.map(assetOf), clips: videos.map(assetOf), metadataPath };
}

const labelOf = ({ id }: ReconSession): string => `Timeline Reconstruction session ${id}`;

interface NamedAsset<Asset> {
  readonly asset: Asset;
  readonly name: string;
}

const assetOf = <Asset>({ asset }: NamedAsset<Asset>): Asset => asset;

/**
 * Source 1 with the name 'Door log.csv' becomes 'SRC-1_Door log.csv'. The ID keeps two files of
 * the same name apart within a session.
 */
const nameAsset =
  (prefix: string) =>
  <Asset extends ReconSource | ReconClip>(asset: Asset): NamedAsset<Asset> => ({
    asset,
    name: `${prefix}-${asset.id}_${selectedNameOf(asset)}`,
  });

/**
 * Used both to reckon the room and to write the PDF, so the two always mean the same name. Session
 * 3 without a title gives 'Reconstruction_3_Reconstruction.pdf'.
 */
const summaryNameOf = ({ id, title }: ReconSession): string =>
  safeName(`${title || `Reconstruction_${id}`}_Reconstruction.pdf`);

async function copyAssets<Asset extends ReconSource | ReconClip>(
  build: PackageBuild,
  type: 'source' | 'clip',
  assets: readonly NamedAsset<Asset>[],
  directory: string,
): Promise<readonly PackagedAsset<Asset>[]> {
  const { payload } = build;
  // Created even if there is nothing to copy, so each session has the folder.
  await payload.createFolder(directory);
  const copies = assets.map(({ asset, name }) => ({
    asset,
    source: asset.filePath,
    relativePath: payload.claimFile(directory, name),
    label: `Timeline Reconstruction ${type} ${asset.id}`,
    sizeBytes: asset.fileSize,
  }));
  const copied = await payload.copyOriginals(copies);
  for (const { asset, entry, integrity } of copied) {
    // The type becomes 'recon_source' or 'recon_clip', and recordId is the ID within that kind, so
    // an entry is identified only by both.
    record(build, `recon_${type}`, {
      sessionId: asset.sessionId,
      recordId: asset.id,
      ...entry,
      integrity,
    });
  }
  return copied;
}

async function addSummary(build: PackageBuild, packaged: PackagedSession): Promise<void> {
  const { guard, bundle, payload, classificationLabel } = build;
  const { session, sources, clips, mapClips, folder } = packaged;
  const document = buildReconSessionSummaryHtml({
    ...packaged,
    caseInfo: { ...bundle.case, classificationLabel },
    actor: guard.assertCurrent().actor,
    generatedAt: build.readAt,
  });
  const title = 'Timeline Reconstruction';
  // Counts the files and map clips and leaves out the events, however many there are.
  const rowCount = sources.length + clips.length + mapClips.length;
  const pdf = await printPackagePdf(build, document, { title, rowCount, landscape: true });
  const path = payload.claimFile(folder, summaryNameOf(session));
  const entry = await payload.write(path, pdf, `Timeline Reconstruction session ${session.id} PDF`);
  record(build, 'recon_pdf', { sessionId: session.id, ...entry });
}
