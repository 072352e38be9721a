/*
 * Exports a locked map with the notes on its items as a PDF. The sheet is read once and watched
 * from then on, and the user chooses a destination before any costly work starts. After the dialog
 * the sheet is checked again, the locked picture is verified and captured, and the document is
 * printed from the captured copy and published with its audit entry. Refusals and failures come
 * back as answers with ok set to false.
 */
import type { MapArtifact } from '../../../shared/cases/map-records.ts';
import { mapChannels, type SavedMapNotes } from '../../../shared/channels/maps.ts';
import { messageOf } from '../../../shared/errors.ts';
import { safeName } from '../../../shared/safe-name.ts';
import { formatLocalDateStamp } from '../../../shared/values/local-date.ts';
import { readId, readText } from '../../../shared/values/read.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import type { Call } from '../../access/call.ts';
import type { IpcHandlerContext } from '../../handler-context.ts';
import {
  type ApprovedDestination,
  showApprovedExportSaveDialogForEvent,
} from '../../outputs/export-destination-policy.ts';
import { type ExportContext, type ExportGuard, guardExport } from '../../outputs/export-guard.ts';
import {
  GENERATED_EXPORT_WORDING,
  publishGeneratedExport,
} from '../../outputs/generated-export-publication.ts';
import { captureExportOriginals } from '../../outputs/originals/export-original-snapshots.ts';
import { auditExport, saveThenDispose } from '../../outputs/saved-output-answer.ts';
import { getClassificationDisplay } from '../../reports/report-export-primitives.ts';
import { verifyMapSnapshotArtifact } from '../lock/map-snapshot.ts';
import { type MapSheet, mapChanged, watchMapSheet } from '../map-sheet.ts';
import { caseLabelOf, printMapNotes } from './map-notes.ts';

type Context = ExportContext & Pick<IpcHandlerContext, 'attach' | 'printer'>;

interface LockedMap {
  readonly sheet: MapSheet;
  readonly artifact: MapArtifact;
}

const WORDING = {
  ...GENERATED_EXPORT_WORDING,
  cleanup: 'The Incident Map PDF was saved. Temporary-file cleanup is incomplete.',
};
/**
 * The least that is estimated for the output, 16 MiB. A picture of 5 MiB would give 10, so 16 is
 * used; one of 20 MiB gives 40.
 */
const MIN_OUTPUT_BYTES = 16 * 1024 * 1024;

export function registerIncidentMapExportHandler(context: Context): void {
  context.attach(mapChannels, {
    'incidentMap:exportPdf': ({ caseId, workspaceId }, call) =>
      guardExport(
        context,
        call,
        (guard) => exportMapNotes(context, call, guard, readId(caseId), readText(workspaceId)),
        mapChanged,
      ).catch((error: unknown) => {
        // Whatever the export throws ends here: it is logged, and the caller gets its message as
        // an answer instead of a rejected call.
        logFor('ipc').error('Incident map PDF export failed.', { error: messageOf(error) });
        return { ok: false, error: messageOf(error) } as const;
      }),
  });
}

/**
 * Settles what can end the export early: no lock, nothing to show, or no destination. The first
 * two answer with an error for the user, a closed dialog with canceled and no error.
 */
async function exportMapNotes(
  context: Context,
  call: Call,
  requestGuard: ExportGuard,
  caseId: number,
  workspaceId: string,
) {
  const { sheet, assertUnchanged } = watchMapSheet(requestGuard.db, caseId, workspaceId);
  // Adds the sheet to what the guard checks, so that revalidating also fails once the map differs
  // from what was read here.
  const guard = requestGuard.withCheck(assertUnchanged);
  const { mapState, mapItems, shownPlan, mapWorkspace } = sheet;
  const artifact = mapState.currentArtifact;
  if (!artifact) {
    const error = 'Lock the incident map view before exporting the incident-map PDF.';
    return { ok: false, error } as const;
  }
  // A plan alone is enough for a document, and so are items alone. Only a map with neither is
  // refused.
  if (!mapItems.length && !shownPlan) {
    const error = 'No incident-map items or active building plan were found for this case.';
    return { ok: false, error } as const;
  }
  // Cuts the century off the local day and swaps the hyphens, so YYYY-MM-DD becomes YY_MM_DD.
  const day = formatLocalDateStamp(new Date()).slice(2).replaceAll('-', '_');
  const destination = await showApprovedExportSaveDialogForEvent(context, call, {
    title: 'Export Incident Map as PDF',
    buttonLabel: 'Export PDF',
    defaultPath: safeName(`${caseLabelOf(sheet)}_${mapWorkspace.name}_${day}.pdf`),
    filters: [{ name: 'PDF Files', extensions: ['pdf'] }],
  });
  if (!destination) return { ok: false, canceled: true, reason: 'cancelled' } as const;
  // The dialog can stay open for any length of time. A map that was unlocked, edited or locked
  // anew meanwhile stops the export here, before anything is printed.
  await guard.revalidate();
  return saveMapNotes(context, guard, { ...destination, sheet, artifact });
}

async function saveMapNotes(
  { printer }: Context,
  guard: ExportGuard,
  { sheet, artifact, ...destination }: LockedMap & ApprovedDestination,
): Promise<SavedMapNotes> {
  const { db, dataDir } = guard;
  const { mapItems, mapWorkspace } = sheet;
  const { id: caseId, classificationCode } = sheet.case;
  // Throws if the picture is missing or if its size or hash differs from the record, so nothing is
  // captured from a changed file.
  const { filePath: sourcePath, displayGeometry } = await verifyMapSnapshotArtifact(dataDir, artifact);
  const { supported: hasCloseUps, reason } = displayGeometry;
  // Unknown geometry doesn't stop the export. The picture is still printed, without close-ups, and
  // the log, the audit entry and the answer all say so.
  if (!hasCloseUps) {
    const details = { caseId, workspaceId: mapWorkspace.id, artifactId: artifact.id, reason };
    logFor('maps').warn('Incident Map PDF close-ups omitted: unsupported capture geometry.', details);
  }

  // Ties the captured original to the selection further down, which asks for the copy by this same
  // id.
  const artifactId = `map:${artifact.id}`;
  const captures = await captureExportOriginals({
    ...guard,
    descriptors: [
      {
        artifactId,
        caseId,
        revisionId: artifact.id,
        role: 'map_png',
        ownership: 'retained_map_snapshot',
        sourcePath,
        baseline: { hash: artifact.pngSha256, origin: 'recorded_origin_unknown' },
      },
    ],
    estimatedOutputBytes: Math.max(MIN_OUTPUT_BYTES, 2 * artifact.pngSizeBytes),
  });
  // Only prepared here and handed to publishGeneratedExport with the finished document. The
  // artifact's id and hash tell later which picture was printed.
  const audit = auditExport(db, () => ({
    caseId,
    message: `Incident map PDF exported: ${mapWorkspace.name}`,
    meta: {
      caseNo: caseLabelOf(sheet),
      workspaceId: mapWorkspace.id,
      workspaceName: mapWorkspace.name,
      mapItemCount: mapItems.length,
      mapArtifactId: artifact.id,
      mapArtifactSha256: artifact.pngSha256,
      ...(!hasCloseUps && { closeUps: 'unavailable_unsupported_geometry' }),
    },
  }));
  // Printing and publishing both need the captures, so they happen inside this callback, before
  // the captures are disposed of.
  const saved = await saveThenDispose(captures, WORDING, async () => {
    // The code comes from the sheet, but its label follows the settings at the time of the export.
    const classificationLabel = getClassificationDisplay(classificationCode, {
      settings: db.getSettings(),
    }).label;
    const selections = [{ artifactId, policy: 'strict_match' }] as const;
    // The document points to the private copy instead of the retained file. Only the finished
    // buffer leaves the callback.
    const buffer = await captures.use({ selections }, ({ snapshots: [copy] }) =>
      printMapNotes(printer, {
        sheet,
        picturePath: copy?.privatePath ?? '',
        displayGeometry,
        classificationLabel,
      }),
    );
    return publishGeneratedExport({
      ...destination,
      guard,
      buffer,
      kind: 'incident_map_pdf',
      caseId,
      captures,
      audit,
    });
  });
  // When close-ups were printed, closeUpsUnavailable is absent, not false, because spreading false
  // adds no field.
  return { ...saved, mapItemCount: mapItems.length, ...(!hasCloseUps && { closeUpsUnavailable: true }) };
}
