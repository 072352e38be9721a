/*
 * Turns a locked map sheet into printable notes: an overview page with header, counts and picture,
 * then a card for each item with its details and a close-up. One MapNotes object travels through
 * it all: the print function hands it to the HTML builder, which passes it on to the builders of
 * the overview and of the cards, while the printer gets the same picture path separately. The
 * retained geometry decides how much can be shown. Without it the overview falls back to the whole
 * picture and the close-ups to a sentence.
 */
import { pathToFileURL } from 'node:url';
import type { MapItem } from '../../../shared/cases/map-records.ts';
import { isAlignedOnMap } from '../../../shared/maps/building-plan.ts';
import type { ShownPlan } from '../../../shared/maps/incident-map-scene.ts';
import {
  DRAWN_WITHOUT_MAP,
  formatMapPoint,
  getIncidentMapItemTypeLabel,
} from '../../../shared/maps/item-texts.ts';
import { isMarker } from '../../../shared/maps/map-scene.ts';
import { getMarker } from '../../../shared/maps/markers.ts';
import { MAP_MOTION_PACE_OPTIONS } from '../../../shared/maps/motion.ts';
import { isPlacedOnMap } from '../../../shared/maps/provider-policy.ts';
import type { RetainedDisplayGeometry } from '../../../shared/maps/retained-geometry.ts';
import { type Content, type Html, html, longList } from '../../../shared/reports/html.ts';
import { revisionLabel } from '../../../shared/statements/statement-record.ts';
import {
  buildExportHeaderHtml,
  buildExportStatsGridHtml,
  buildLongPdfDocument,
  buildStandardPdfFooterTemplate,
  formatPdfLocalDateTime,
} from '../../reports/export-style.ts';
import { MAX_TAGGED_ROWS, type PdfPrinter } from '../../reports/pdf-printer.ts';
import type { MapSheet } from '../map-sheet.ts';
import { buildWholePicture, PICTURE_PAGE_CSS } from '../picture-page.ts';
import { CLOSE_UP, createCloseUps } from './close-ups.ts';
import { getInteriorPlanCropLayout } from './plan-crop.ts';

export interface MapNotes {
  readonly sheet: MapSheet;
  /** A private, verified copy of the picture of the workspace's lock. */
  readonly picturePath: string;
  /**
   * Its geometry may be absent. Crop and close-ups are measured in the pixels of the capture, so
   * it must belong to the picture at picturePath.
   */
  readonly displayGeometry: RetainedDisplayGeometry;
  readonly classificationLabel: string;
  /** Defaults to now. */
  readonly generatedAt?: Date;
}

/**
 * Pictures in a crop or close-up lie absolutely in a frame that hides the overflow, and max-width
 * is lifted because they are usually larger than that frame. The close-up column and box both take
 * their size from CLOSE_UP, so a change there moves them together. A card isn't split between
 * pages.
 */
const CSS = `
${PICTURE_PAGE_CSS}
.overview { break-after: page; }
.plan { margin-bottom: 6pt; color: var(--exp-ink-soft); font-size: 8pt; }
.plan b { color: var(--exp-ink); }
.crop { position: relative; overflow: hidden; width: min(100cqw, 100cqh * var(--ratio)); aspect-ratio: var(--ratio); }
.crop img, .close-up img { position: absolute; max-width: none; }
.item { display: grid; grid-template-columns: 22pt minmax(0, 1fr) ${CLOSE_UP.width}px; gap: 8pt; margin-bottom: 6pt; padding: 5pt; border: 0.75pt solid var(--exp-border); border-radius: 4pt; break-inside: avoid; }
.number { color: var(--exp-blue); font-size: 11pt; font-weight: 600; text-align: right; }
.item h3 { font-size: 11pt; }
.item .type, .item figcaption { color: var(--exp-ink-muted); font-size: 7.5pt; }
.item .details { margin: 4pt 0; color: var(--exp-ink-soft); font-size: 8pt; }
.close-up { position: relative; overflow: hidden; display: grid; place-items: center; width: ${CLOSE_UP.width}px; height: ${CLOSE_UP.height}px; margin-top: 2pt; border: 0.75pt solid var(--exp-border-strong); border-radius: 4pt; }
.close-up p { padding: 0 12pt; color: var(--exp-ink-muted); font-size: 8pt; text-align: center; }
.close-up .subject { position: absolute; left: 0; bottom: 0; max-width: 100%; padding: 1pt 6pt; overflow: hidden; background: rgb(255 255 255 / 90%); color: var(--exp-ink); font-weight: 600; text-overflow: ellipsis; white-space: nowrap; }
`;

/** Prints the notes of a locked map: its picture, then each item with its details and a close-up. */
export function printMapNotes(printer: Pick<PdfPrinter, 'printHtml'>, notes: MapNotes): Promise<Buffer> {
  const { sheet, classificationLabel, picturePath } = notes;
  // The HTML names the picture by its file address, so the printer must get the very same path.
  // Tagging depends on the number of items: exactly MAX_TAGGED_ROWS still gives a tagged PDF, one
  // more turns it off for the whole document.
  return printer.printHtml(buildLockedMapNotesHtml(notes), {
    landscape: true,
    picture: picturePath,
    isTagged: sheet.mapItems.length <= MAX_TAGGED_ROWS,
    footerTemplate: buildStandardPdfFooterTemplate({
      left: html`${caseLabelOf(sheet)} · ${sheet.mapWorkspace.name}`,
      right: classificationLabel,
    }),
  });
}

/** Names a case also where it has no number. */
export const caseLabelOf = (sheet: MapSheet): string => sheet.case.caseNo || 'incident_map';

export function buildLockedMapNotesHtml(notes: MapNotes): Html {
  const { sheet, classificationLabel } = notes;
  const { mapWorkspace, mapItems: items, mapState, shownPlan: plan } = sheet;
  const { caseNo, title } = sheet.case;
  // Without a plan this is false, and isAlignedOnMap isn't called.
  const isAligned = plan !== null && isAlignedOnMap(plan, mapState);
  // This goes by the saved view mode, whereas the crop asks for the marker view at the captured
  // zoom. A plan can therefore be described as interior under a picture that is shown whole.
  const isInterior = plan?.viewMode === 'interior';
  // Pins are counted by type and shapes as whatever isn't a marker, so the two need not add up to
  // the number of items: a marker of another type is in neither.
  const count = (isCounted: (item: MapItem) => boolean) => String(items.filter(isCounted).length);
  // The second subtitle takes the best name there is. Number 12 with title Yard gives "Case 12 -
  // Yard", the number alone "Case 12", the title alone "Yard", and neither gives the fixed text.
  const header = buildExportHeaderHtml({
    title: mapWorkspace.name,
    eyebrow: '',
    classificationLabel,
    subtitleLines: [
      'Incident Map workspace',
      caseNo ? html`Case ${caseNo}${title && html` - ${title}`}` : title || 'Locked incident-map export',
      html`Generated ${formatPdfLocalDateTime(notes.generatedAt ?? new Date())}`,
    ],
    layout: 'recon',
  });
  // The overview section ends its page. A geographic plan is described in full on that page, but
  // an interior one gets only a line with name and source there, which leaves the picture more
  // room, and its full description follows after the break. Parts that don't apply yield null or
  // false, which the html tag must render as nothing.
  const body = html`<section class="overview">
      ${header}
      ${buildExportStatsGridHtml([
        { label: 'Map Items', value: String(items.length) },
        { label: 'Pins', value: count(({ type }) => type === 'pin') },
        { label: 'Items with Notes', value: count(({ note }) => note.trim() !== '') },
        { label: 'Shapes', value: count((item) => !isMarker(item)) },
        { label: 'Building Plan', value: plan ? revisionLabel(plan.revisionNumber) : 'None' },
      ])}
      ${plan && !isInterior && describePlan(plan, isAligned)}
      ${plan && isInterior && html`<div class="plan"><b>${plan.name}</b> · Source ${plan.sourceOriginalName}</div>`}
      <div class="map">${buildOverview(notes)}</div>
    </section>
    ${plan && isInterior && describePlan(plan, isAligned)}
    <h2 class="export-section-title">Map Items</h2>
    ${items.length ? buildItems(notes) : html`<p class="export-empty">No incident-map items were exported.</p>`}`;
  return buildLongPdfDocument({
    title: html`${mapWorkspace.name} - ${caseNo}`,
    css: CSS,
    body,
    showsPictureFile: true,
  });
}

function describePlan(plan: ShownPlan, isAligned: boolean): Html {
  const isInterior = plan.viewMode === 'interior';
  // Worked out in either case but printed only for an aligned plan, as the point means nothing
  // where the plan has no place on a map.
  const centre = formatMapPoint({ lat: plan.centerLat, lng: plan.centerLng });
  // Opacity is stored as a share and printed in whole percent: 0.456 becomes 46%. The print
  // clarity is fixed text and isn't read from the plan.
  return html`<div class="plan"><b>${plan.name}</b>
    <div>${isInterior ? 'Interior Plan' : 'Geographic Overlay'} · Source ${plan.sourceOriginalName} · SHA-256 <span class="export-mono">${plan.sourceSha256}</span></div>
    <div>${isAligned ? html`Calibration center ${centre}` : 'Not aligned with a map'} · Saved opacity ${Math.round(plan.opacity * 100)}%${isInterior && ' · Print clarity 100%'} · Visible zoom ${plan.minZoom}-${plan.maxZoom}</div>
  </div>`;
}

function buildOverview({ sheet, picturePath, displayGeometry: { geometry } }: MapNotes): Html {
  const { mapItems, shownPlan: plan } = sheet;
  const alt = 'Locked incident map overview';
  // Falsy without a plan, without geometry, or when the helper returns null for a plan that isn't
  // drawn alone. A crop thus implies that geometry is there, on which the lines below rely.
  const crop = plan && geometry && getInteriorPlanCropLayout(mapItems, plan, geometry);
  if (!crop) return buildWholePicture(picturePath, alt);
  // Percentages of the crop rather than pixels, so the picture scales with whatever size the frame
  // gets on paper.
  const share = (part: number, whole: number) => `${(100 * part) / whole}%`;
  // Shifts the full picture so that the crop's top left corner meets the frame's. For a capture of
  // 1800 by 900 and a crop of 600 by 600 at (600, 150), left is -100%, top -25%, width 300% and
  // height 150%.
  const place = [
    `left:${share(-crop.x, crop.width)}`,
    `top:${share(-crop.y, crop.height)}`,
    `width:${share(geometry.captureWidth, crop.width)}`,
    `height:${share(geometry.captureHeight, crop.height)}`,
  ].join(';');
  // The ratio must be that of the crop, or the percentages for width and height would distort the
  // picture. pathToFileURL also escapes characters such as spaces and # in the path.
  return html`<div class="crop" style="--ratio:${crop.width / crop.height}"><img src="${pathToFileURL(picturePath).href}" alt="${alt}" style="${place}"></div>`;
}

function buildItems({ sheet, picturePath, displayGeometry: { geometry } }: MapNotes): Html {
  // Prepared once for the whole sheet, then called for each item. Without geometry there is no
  // function to call, and the optional call below falls through to the sentence.
  const closeUpOf = geometry && createCloseUps(sheet, picturePath, geometry);
  return longList(sheet.mapItems, (item, index) => {
    const title = item.label || getIncidentMapItemTypeLabel(item.type);
    // The number is the item's position in the sheet, counted from 1, and the close-up gets the
    // same number and title, so card and picture can be matched. A note of blanks alone reads as
    // none, in line with the count on the overview page.
    return html`<article class="item">
      <div class="number">${index + 1}</div>
      <div>
        <h3>${title}</h3>
        <div class="type">${getIncidentMapItemTypeLabel(item.type)}</div>
        <div class="details">${describeItem(item, !isPlacedOnMap(item, sheet.mapState)).map((line) => html`<div>${line}</div>`)}</div>
        <p class="export-lines">${item.note.trim() || 'No notes recorded.'}</p>
      </div>
      <figure>
        <figcaption>Location close-up</figcaption>
        <div class="close-up">${closeUpOf?.(item, html`${index + 1}. ${title}`) ?? html`<p>Close-up unavailable: unsupported capture geometry.</p>`}</div>
      </figure>
    </article>`;
  });
}

/**
 * Lists the details in the order of the array and drops those that came out false, null or empty.
 * An item without a map loses coordinates, end and radius, but keeps what doesn't depend on a
 * place, such as the route points and the aperture.
 */
function describeItem(item: MapItem, isWithoutMap: boolean): readonly Content[] {
  const { type, lat2, lng2, motionSpeed } = item;
  // Compared with null because 0 is a valid latitude or longitude. Both halves must be present,
  // otherwise there is no end to print.
  const end = !isWithoutMap && lat2 !== null && lng2 !== null && formatMapPoint({ lat: lat2, lng: lng2 });
  const isPin = type === 'pin';
  // A speed that matches no option is printed with the fallback label. The result is used only for
  // pins with a motion path.
  const pace = MAP_MOTION_PACE_OPTIONS.find(({ value }) => value === motionSpeed)?.label ?? 'Person - Medium';
  // Metres and seconds are rounded to whole numbers: a delay of 1499 ms reads 1 s, one of 1500 ms
  // reads 2 s.
  return [
    isPin &&
      item.linkedEntityLabel &&
      html`<b>Linked ${getIncidentMapLinkedTypeLabel(item.linkedEntityType)}</b> ${item.linkedEntityLabel}`,
    isPin && html`Style: ${getMarker(item.iconKey).label}`,
    isWithoutMap ? DRAWN_WITHOUT_MAP : html`Coordinates: ${formatMapPoint(item)}`,
    (type === 'rect' || type === 'arrow') && end && html`End: ${end}`,
    type === 'circle' &&
      item.radiusM !== null &&
      !isWithoutMap &&
      html`Radius: ${Math.round(item.radiusM)} m`,
    type === 'path' && html`Route points: ${item.pathPoints.length}`,
    type === 'fov' && end && html`Centerline end: ${end}`,
    type === 'fov' && html`Aperture: ${item.fovAngleDeg}°`,
    isPin &&
      item.motionPathId !== null &&
      html`Playback: ${pace}, delay ${Math.round(item.motionDelayMs / 1000)} s`,
  ].filter(Boolean);
}

/**
 * Keys must be lower case, as the lookup lowers its input first. Several keys may share a label.
 */
const LINKED_TYPES: Readonly<Record<string, string>> = {
  person: 'Person',
  asset: 'Asset',
  vehicle: 'Vehicle',
  place: 'Place',
  organization: 'Organization',
  org: 'Organization',
  device: 'Device',
  alarm: 'Device',
  evidence: 'Evidence',
};

/**
 * Blanks around the type and its case don't matter: " Vehicle " finds Vehicle. An empty or unknown
 * type becomes "Case Record".
 */
export const getIncidentMapLinkedTypeLabel = (type: string): string =>
  LINKED_TYPES[type.trim().toLowerCase()] ?? 'Case Record';
