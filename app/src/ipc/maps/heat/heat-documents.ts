/*
 * Builds the two documents of a heat map export from one HeatMapExport. The first is the page from
 * which the picture is drawn, with the heat, the pins and the view handed over as options. The
 * second is the PDF's page, which takes the path of the finished picture and sets it under a
 * header and a row of figures. Nothing is drawn or written here, so the caller has to have the
 * picture before it asks for the PDF.
 */
import type { HeatMapContent } from '../../../db/maps/heat-map.ts';
import { APP_PRODUCT_NAME } from '../../../shared/app-meta.ts';
import { describeLeftOut, formatGlobalHeatWeight } from '../../../shared/maps/heat-filter.ts';
import { HEAT_SNAPSHOT_OPTIONS_ID, type HeatSnapshotOptions } from '../../../shared/maps/heat-snapshot.ts';
import { formatMapPoint } from '../../../shared/maps/item-texts.ts';
import type { LockedMapView } from '../../../shared/maps/locked-view.ts';
import { type Html, html } from '../../../shared/reports/html.ts';
import {
  buildExportHeaderHtml,
  buildExportStatsGridHtml,
  buildPdfDocument,
  formatPdfLocalDateTime,
} from '../../reports/export-style.ts';
import { buildPictureDocument } from '../picture-document.ts';
import { buildWholePicture, PICTURE_PAGE_CSS } from '../picture-page.ts';

/**
 * Both builders take the same record, so the switches and figures printed in the PDF belong to the
 * picture above which they stand.
 */
export interface HeatMapExport {
  readonly view: LockedMapView;
  readonly content: HeatMapContent;
  /** Whether the heat lies on plain ground, since the basemap has failed. */
  readonly isWithoutMap: boolean;
  readonly showPins: boolean;
  readonly showLabels: boolean;
  /** How the page names what it shows. */
  readonly label: string;
  /** In words; '' if all pins count. */
  readonly filters: string;
  readonly generatedAt: Date;
  readonly classificationLabel: string;
}

const TITLE = 'Global Heat Map';

export function buildGlobalHeatSnapshotHtml(given: HeatMapExport): Html {
  const { view, content, isWithoutMap, showPins, showLabels } = given;
  // The raw bytes are taken out of the heat and go back in as base64 text; the other fields pass
  // through as they are.
  const { data, ...heat } = content.heat;
  // Labels need the pins too, so the pins are left out only if both switches are off. With labels
  // alone, the pins are handed over while showPins stays false.
  const options: HeatSnapshotOptions = {
    view,
    heat: { ...heat, base64: Buffer.from(data).toString('base64') },
    pins: showPins || showLabels ? content.pins : [],
    showPins,
    showLabels,
  };
  return buildPictureDocument({
    title: TITLE,
    view,
    isWithoutMap,
    drawn: { [HEAT_SNAPSHOT_OPTIONS_ID]: options },
  });
}

/**
 * An empty label or filter text is replaced by a general sentence, so these lines of the subtitle
 * are never blank.
 */
export function buildGlobalHeatPdfHtml(given: HeatMapExport, picturePath: string): string {
  const { view, content, isWithoutMap, showPins, showLabels } = given;
  const { label, filters, generatedAt, classificationLabel } = given;
  const shown = (isShown: boolean) => (isShown ? 'Shown' : 'Hidden');
  const header = buildExportHeaderHtml({
    title: TITLE,
    eyebrow: '',
    classificationLabel,
    subtitleLines: [
      label || 'Current Global Heat Map View',
      filters ? `Filtered: ${filters}` : 'All mapped case activity across all cases',
      html`Generated ${formatPdfLocalDateTime(generatedAt)}`,
      describeLeftOut(content.leftOut),
    ],
    metaLines: [
      isWithoutMap && 'The map under the heat could not be drawn.',
      `Viewport: ${formatMapPoint(view)} @ zoom ${view.zoom}`,
    ],
    layout: 'recon',
  });
  // The counts come from the content, not from the pins handed to the picture, so they stay the
  // same when pins and labels are hidden.
  const body = html`<section class="overview">
    ${header}
    ${buildExportStatsGridHtml([
      { label: 'Cases Represented', value: String(content.caseIds.length) },
      { label: 'Plotted Points', value: String(content.plottedPoints) },
      { label: 'Weighted Total', value: formatGlobalHeatWeight(content.weightedTotal) },
      { label: 'Pins', value: shown(showPins) },
      { label: 'Labels', value: shown(showLabels) },
    ])}
    <div class="map">${buildWholePicture(picturePath, 'Global heat map snapshot')}</div>
  </section>`;
  return buildPdfDocument({
    title: `${APP_PRODUCT_NAME} - ${TITLE}`,
    css: PICTURE_PAGE_CSS,
    body,
    showsPictureFile: true,
  });
}
