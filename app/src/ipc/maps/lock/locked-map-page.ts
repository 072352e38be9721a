/*
 * Turns a frozen map scene into the HTML document behind its picture. Case number, title,
 * workspace name and time go into a badge laid over the view, and the building plan gets an image
 * element without a source. The whole scene travels along as data under LOCKED_MAP_DATA_ID, for
 * the script to draw from.
 */
import { markerViewOn, planAtZoom } from '../../../shared/maps/building-plan.ts';
import { type IncidentMapScene, LOCKED_MAP_DATA_ID } from '../../../shared/maps/incident-map-scene.ts';
import { type Html, html } from '../../../shared/reports/html.ts';
import { QelTimeFormat } from '../../../shared/time-format.ts';
import { buildPictureDocument } from '../picture-document.ts';

/** The document of a locked map's picture. Its script draws the plan and the items. */
export function buildLockedMapHtml(scene: IncidentMapScene, workspaceName: string): Html {
  const { lockedView: view, buildingPlan, generatedAt } = scene;
  const { caseNo, title } = scene.case;
  const time = QelTimeFormat.formatLocalDateTimeWithOffset(generatedAt, { includeSeconds: true });
  // The map is left out when the plan, as it shows at this zoom, gives the interior marker view.
  return buildPictureDocument({
    title: html`${workspaceName} - ${caseNo}`,
    view,
    isWithoutMap: markerViewOn(planAtZoom(buildingPlan, view.zoom)) === 'interior',
    overlay: html`<div class="plan-layer"><img id="building-plan" alt=""></div>`,
    badge: html`<div class="badge"><code>${caseNo}</code><b>${title || 'Incident Map'}</b>${workspaceName} · Generated ${time}</div>`,
    drawn: { [LOCKED_MAP_DATA_ID]: scene },
  });
}
