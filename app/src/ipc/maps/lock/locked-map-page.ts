import {
  buildPageDataHtml,
  buildVectorMapHeadHtml,
  buildVectorMapHtml,
} from '../../../maps/map-snapshot-runtime.ts';
import { APP_PRODUCT_NAME } from '../../../shared/app-meta.ts';
import { markerViewOn, planAtZoom } from '../../../shared/maps/building-plan.ts';
import { type IncidentMapScene, LOCKED_MAP_DATA_ID } from '../../../shared/maps/incident-map-scene.ts';
import { OUTSIDE_COVERAGE } from '../../../shared/maps/provider-policy.ts';
import { type Html, html, joinHtml, trustedHtml } from '../../../shared/reports/html.ts';
import { QelTimeFormat } from '../../../shared/time-format.ts';

/** The picture is printed on white paper, so its colours are fixed. */
const CSS = `
* { box-sizing: border-box; }
body { margin: 0; font: 500 12px/1.4 "IBM Plex Sans", "Segoe UI", system-ui, sans-serif; color: #17233a; }
#frame { position: relative; overflow: hidden; }
#frame > * { position: absolute; }
#map, .plan-layer, #map-items { inset: 0; width: 100%; height: 100%; }
.plan-layer { overflow: hidden; }
#building-plan { position: absolute; max-width: none; image-orientation: none; }
.interior { background: #fff; }
.interior #map { opacity: 0; }
.maps-offline-coverage { display: none; }
.badge, .credits { border: 1px solid #cbd5e1; border-radius: 6px; background: rgb(255 255 255 / 94%); overflow-wrap: anywhere; }
.badge { top: 18px; left: 18px; max-width: min(460px, 100% - 36px); padding: 8px 12px; }
.badge b { display: block; font-size: 15px; font-weight: 600; }
.badge code { font: 500 11px "IBM Plex Mono", monospace; letter-spacing: 0.04em; text-transform: uppercase; }
.credits { right: 18px; bottom: 14px; max-width: min(420px, 100% - 36px); padding: 3px 8px; font-size: 11px; }
`;

/** The document of a locked map's picture. Its script draws the plan and the items. */
export function buildLockedMapHtml(scene: IncidentMapScene, workspaceName: string): Html {
  const { lockedView: view, source, generatedAt } = scene;
  const { caseNo, title } = scene.case;
  const { container, script } = buildVectorMapHtml({ containerId: 'map', view });
  const markerView = markerViewOn(planAtZoom(scene.buildingPlan, view.zoom));
  const showsMapData = source.datasetId !== OUTSIDE_COVERAGE && markerView === 'geographic';
  const time = QelTimeFormat.formatLocalDateTimeWithOffset(generatedAt, { includeSeconds: true });
  return html`<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
${buildVectorMapHeadHtml()}
<title>${workspaceName} - ${caseNo}</title>
<style>${trustedHtml(CSS)}</style>
</head>
<body>
<div id="frame" class="${markerView}" style="width:${view.width}px;height:${view.height}px">
  ${container}
  <div class="plan-layer"><img id="building-plan" alt=""></div>
  <canvas id="map-items"></canvas>
  <div class="badge"><code>${caseNo}</code><b>${title || 'Incident Map'}</b>${workspaceName} · Generated ${time}</div>
  <div class="credits">${joinHtml([showsMapData && source.attributionText, APP_PRODUCT_NAME], ' · ')}</div>
</div>
${buildPageDataHtml(LOCKED_MAP_DATA_ID, scene)}
${script}
</body>
</html>`;
}
