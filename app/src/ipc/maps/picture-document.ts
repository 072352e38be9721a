import {
  buildPageDataHtml,
  buildVectorMapHeadHtml,
  buildVectorMapHtml,
} from '../../maps/map-snapshot-runtime.ts';
import { APP_PRODUCT_NAME } from '../../shared/app-meta.ts';
import type { LockedMapView } from '../../shared/maps/locked-view.ts';
import { MAP_VECTOR_PROVIDER, selectMapDataset } from '../../shared/maps/provider-policy.ts';
import { type Content, type Html, html, joinHtml, trustedHtml } from '../../shared/reports/html.ts';

interface PictureDocument {
  readonly title: Content;
  readonly view: LockedMapView;
  /** Leaves the basemap out, on white ground. */
  readonly isWithoutMap?: boolean;
  /** What lies between the basemap and the canvas. */
  readonly overlay?: Html;
  /** Says what the picture shows. With one, no word of ours covers the items: they are evidence. */
  readonly badge?: Html;
  /** What the document's script draws on the canvas, by the id of its data. */
  readonly drawn: Readonly<Record<string, object>>;
}

/** The picture is printed on white paper, so its colours are fixed. */
const CSS = `
* { box-sizing: border-box; }
body { margin: 0; font: 500 12px/1.4 "IBM Plex Sans", "Segoe UI", system-ui, sans-serif; color: #17233a; }
#frame { position: relative; overflow: hidden; }
#frame > * { position: absolute; }
#map, .plan-layer, #map-items { inset: 0; width: 100%; height: 100%; }
.plan-layer { overflow: hidden; }
#building-plan { position: absolute; max-width: none; image-orientation: none; }
#map { background: var(--map-ground); }
.without-map #map { background: #fff; }
.maps-offline-coverage { display: none; }
.badge, .credits { border: 1px solid #cbd5e1; border-radius: 6px; background: rgb(255 255 255 / 94%); overflow-wrap: anywhere; }
.badge { top: 18px; left: 18px; max-width: min(460px, 100% - 36px); padding: 8px 12px; }
.badge b { display: block; overflow: hidden; font-size: 15px; font-weight: 600; text-overflow: ellipsis; white-space: nowrap; }
.badge code { font: 500 11px "IBM Plex Mono", monospace; letter-spacing: 0.04em; text-transform: uppercase; }
.credits { right: 18px; bottom: 14px; max-width: min(420px, 100% - 36px); padding: 3px 8px; font-size: 11px; }
`;

/** The document of a map's picture, for `captureHtmlSnapshot`. */
export function buildPictureDocument({
  title,
  view,
  isWithoutMap = false,
  overlay,
  badge,
  drawn,
}: PictureDocument): Html {
  const { container, script } = buildVectorMapHtml({ containerId: 'map', view, hasData: !isWithoutMap });
  const showsMapData = !isWithoutMap && !selectMapDataset(view).unavailable;
  const credits = joinHtml([showsMapData && MAP_VECTOR_PROVIDER.attributionText, APP_PRODUCT_NAME], ' · ');
  const creditLine = html`<div class="credits">${credits}</div>`;
  return html`<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
${buildVectorMapHeadHtml()}
<title>${title}</title>
<style>${trustedHtml(CSS)}</style>
</head>
<body>
<div id="frame" class="${isWithoutMap && 'without-map'}" style="width:${view.width}px;height:${view.height}px">
  ${container}
  ${overlay}
  ${badge && html`${badge}${creditLine}`}
  <canvas id="map-items"></canvas>
  ${!badge && creditLine}
</div>
${Object.entries(drawn).map(([id, data]) => buildPageDataHtml(id, data))}
${script}
</body>
</html>`;
}
