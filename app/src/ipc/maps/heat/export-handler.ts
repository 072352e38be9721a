/*
 * Exports the global heat map as a PDF. The user picks a destination, a database job gathers the
 * stored points that match the filters, the heat is drawn to a picture, and the picture is printed
 * within a document and published with an audit row. The page supplies the filters and the view
 * but not the points. All of it runs under one export guard, whose signal goes to the job and the
 * drawing, and each phase is reported to the window that asked.
 */
import { basename, join } from 'node:path';
import { runDatabaseJob } from '../../../db/backup/database-jobs.ts';
import { captureHtmlSnapshot } from '../../../maps/capture-map.ts';
import { isMapFailure } from '../../../maps/map-page.ts';
import { mapChannels } from '../../../shared/channels/maps.ts';
import { messageOf } from '../../../shared/errors.ts';
import { describeGlobalHeatFilters, type GlobalHeatFilters } from '../../../shared/maps/heat-filter.ts';
import { getGlobalHeatVisualRadius } from '../../../shared/maps/heat-pixels.ts';
import { hasMapData } from '../../../shared/maps/provider-policy.ts';
import { formatLocalDateStamp } from '../../../shared/values/local-date.ts';
import { readList, readNumber, readRecord, readText } from '../../../shared/values/read.ts';
import { logFor } from '../../../utils/rolling-log.ts';
import type { Call } from '../../access/call.ts';
import type { IpcHandlerContext } from '../../handler-context.ts';
import { showApprovedExportSaveDialogForEvent } from '../../outputs/export-destination-policy.ts';
import { type ExportContext, type ExportGuard, guardExport } from '../../outputs/export-guard.ts';
import {
  GENERATED_EXPORT_WORDING,
  publishGeneratedExport,
} from '../../outputs/generated-export-publication.ts';
import { captureExportOriginals } from '../../outputs/originals/export-original-snapshots.ts';
import { auditExport, saveThenDispose } from '../../outputs/saved-output-answer.ts';
import { buildStandardPdfFooterTemplate } from '../../reports/export-style.ts';
import { getClassificationDisplay } from '../../reports/report-export-primitives.ts';
import { resolveCaseScopeClassification } from '../../reports/report-scope-classification.ts';
import { caseDatabaseFile } from '../../workspace/encryption/case-db-security.ts';
import { getGlobalHeatExportView } from './export-view.ts';
import { buildGlobalHeatPdfHtml, buildGlobalHeatSnapshotHtml } from './heat-documents.ts';

type Context = ExportContext & Pick<IpcHandlerContext, 'attach' | 'printer' | 'maps'>;
/**
 * Comes from the page, so its members are read through the `read` helpers or compared with `true`
 * instead of being trusted to have a type.
 */
type Payload = Readonly<Record<string, unknown>>;

/** The picture and the PDF that holds it. */
const OUTPUT_BYTES = 32 * 1024 * 1024;

/** The steps as the page shows them, with the share of the work that is done. */
const STEPS = {
  'destination-selected': [5, 'Loading heat-map data'],
  snapshot: [25, 'Rendering heat-map snapshot'],
  pdf: [70, 'Building Global Heat Map PDF'],
  saving: [92, 'Saving Global Heat Map PDF'],
  complete: [100, 'Global Heat Map PDF saved'],
} as const;

export function registerGlobalHeatExportHandler(context: Context): void {
  context.attach(mapChannels, {
    'globalHeatMap:exportPdf': (payload, call) =>
      guardExport(context, call, (guard) => exportHeatMap(context, call, guard, payload)).catch(
        (error: unknown) => {
          logFor('ipc').error('Global heat-map PDF export failed.', { error: messageOf(error) });
          return { ok: false, error: messageOf(error) } as const;
        },
      ),
  });
}

/**
 * Ends early in two ways, when the user cancels the dialog and when no point matches. Both come
 * before any staging exists, so there is nothing to dispose of.
 */
async function exportHeatMap(context: Context, call: Call, guard: ExportGuard, payload: Payload) {
  const { db, signal } = guard;
  // One moment serves both the suggested file name and the document, so the two cannot disagree
  // around midnight.
  const generatedAt = new Date();
  const day = formatLocalDateStamp(generatedAt).slice(2).replaceAll('-', '_');
  const destination = await showApprovedExportSaveDialogForEvent(context, call, {
    title: 'Export Global Heat Map as PDF',
    buttonLabel: 'Export PDF',
    defaultPath: `QEL_Heat_Map_${day}.pdf`,
    filters: [{ name: 'PDF Files', extensions: ['pdf'] }],
  });
  if (!destination) return { ok: false, reason: 'cancelled' } as const;

  const operationId = readText(payload.operationId);
  // The page gets its own `operationId` back with each event and can tell which export the
  // progress belongs to.
  const begin = (phase: keyof typeof STEPS) => {
    const [percent, message] = STEPS[phase];
    call.request.window.send('globalHeatMap:exportProgress', { operationId, phase, message, percent });
  };
  begin('destination-selected');
  const filters = readRecord(payload.filters);
  const pinFilters = readFilters(filters);
  const exportMeta = readRecord(payload.exportMeta);
  const { view, scale, focus } = getGlobalHeatExportView(readRecord(payload.view), exportMeta);
  // The job is given what `caseDatabaseFile` returns, not the open `db`. The intensity arrives as
  // a percentage and is held between 0.2 and 1: 70 gives 0.7, 5 gives 0.2 and 250 gives 1. A
  // missing or zero intensity counts as 100 and gives 1.
  const content = await runDatabaseJob(
    'readHeatMap',
    {
      ...caseDatabaseFile(db),
      filters: pinFilters,
      hasMap: hasMapData(),
      view,
      heat: {
        radius: getGlobalHeatVisualRadius(readNumber(filters.radius) ?? 0, view.zoom),
        intensity: Math.min(1, Math.max(0.2, (readNumber(filters.intensity) || 100) / 100)),
        focus,
      },
    },
    { signal },
  );
  // Things may have changed while the job ran, so the guard is asked again before `db` is used
  // further.
  guard.assertCurrent();
  if (!content) return { ok: false, error: 'No heat-map points match the current filters.' } as const;

  const settings = db.getSettings();
  // Judged by the cases that the content names, not by all cases in the database, so the marking
  // fits what is printed.
  const classificationLabel = resolveCaseScopeClassification({
    db,
    caseIds: content.caseIds,
    getClassificationDisplay: (code) => getClassificationDisplay(code, { settings }),
  });
  // Shared by the snapshot and the PDF, so both show the same content. Only `isWithoutMap` is
  // added later, as it is not known until the picture is taken.
  const heatMap = {
    view,
    content,
    showPins: filters.showPins === true,
    showLabels: filters.showLabels === true,
    label: readText(exportMeta.label),
    filters: describeGlobalHeatFilters(pinFilters),
    generatedAt,
    classificationLabel,
  };
  // There are no originals to copy, hence the empty list. The staging is needed for its directory,
  // which receives the picture.
  const staging = await captureExportOriginals({
    ...guard,
    descriptors: [],
    estimatedOutputBytes: OUTPUT_BYTES,
  });
  // The picture lies in the staging directory, so drawing, printing and publishing all happen in
  // this callback, before the staging is disposed of.
  const saved = await saveThenDispose(staging, GENERATED_EXPORT_WORDING, async () => {
    begin('snapshot');
    const { width, height } = view;
    // May run twice. Both attempts use the same path, so a second picture takes the place of the
    // first.
    const takePicture = async (isWithoutMap: boolean) =>
      captureHtmlSnapshot(context.maps.openMapPage, {
        html: buildGlobalHeatSnapshotHtml({ ...heatMap, isWithoutMap }),
        width,
        height,
        scale,
        path: join(staging.operation.directory, 'heat-map.png'),
        signal,
      });
    let isWithoutMap = false;
    const picture = await takePicture(false).catch((error: unknown) => {
      // Only a failure of the map earns a second attempt. Other errors are passed on, and so is a
      // failure of the second attempt, since this handler does not cover it.
      if (!isMapFailure(error)) throw error;
      logFor('ipc').warn('The heat map is printed without its basemap.', { error: messageOf(error) });
      // Must be set before the PDF is built, because the document has to say that the map is
      // missing.
      isWithoutMap = true;
      return takePicture(true);
    });
    begin('pdf');
    const document = buildGlobalHeatPdfHtml({ ...heatMap, isWithoutMap }, picture);
    const buffer = await context.printer.printHtml(document, {
      landscape: true,
      picture,
      footerTemplate: buildStandardPdfFooterTemplate({ left: 'Global Heat Map', right: classificationLabel }),
    });
    begin('saving');
    // The row is described by a callback because it contains the hash of the file, which does not
    // exist yet.
    const audit = auditExport(db, ({ sha256 }) => ({
      message: 'Global heat map PDF exported',
      meta: { fileName: basename(destination.filePath), itemCount: content.plottedPoints, filters, sha256 },
    }));
    const captures = staging;
    return publishGeneratedExport({
      ...destination,
      guard,
      buffer,
      kind: 'global_heat_map_pdf',
      captures,
      audit,
    });
  });
  begin('complete');
  return saved;
}

/**
 * The time filter is on only for a literal `true`. Each entry of `pinTypes` is turned into text,
 * and empty entries stay in the list.
 */
const readFilters = (given: Payload): GlobalHeatFilters => ({
  dateFrom: readText(given.dateFrom),
  dateTo: readText(given.dateTo),
  timeEnabled: given.timeEnabled === true,
  timeFrom: readText(given.timeFrom),
  timeTo: readText(given.timeTo),
  pinTypes: readList(given.pinTypes).map(readText),
});
