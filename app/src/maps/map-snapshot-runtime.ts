import { QelError } from '../shared/errors.ts';
import { MAX_ZOOM, type MapView, MIN_ZOOM } from '../shared/maps/projection.ts';
import {
  isMapUnusable,
  MAP_VECTOR_PROVIDER,
  OUTSIDE_COVERAGE,
  resolveMapProviderOptions,
} from '../shared/maps/provider-policy.ts';
import { type Html, html, trustedHtml } from '../shared/reports/html.ts';

/** The parts of a document that draw a basemap, for pages that `openMapPage` shows. Their data is never code. */

const MAP_SNAPSHOT_CONTENT_SECURITY_POLICY =
  "default-src 'none'; script-src 'self'; style-src 'self' 'unsafe-inline'; worker-src 'self'; connect-src 'self' pmtiles: qel-map:; img-src 'self' data: blob:; font-src 'self' data:";
const MAP_SNAPSHOT_OPTIONS_ID = 'qel-map-snapshot-options';

interface VectorMap {
  readonly containerId: string;
  readonly view: MapView;
  readonly minZoom?: number;
  readonly maxZoom?: number;
  readonly theme?: 'light' | 'dark';
  /** When false, the element stays empty, as it does where no map data is configured. */
  readonly hasData?: boolean;
}

/** For the document's head. */
export const buildVectorMapHeadHtml = (): Html => html`
  <meta http-equiv="Content-Security-Policy" content="${MAP_SNAPSHOT_CONTENT_SECURITY_POLICY}">
  <link rel="stylesheet" href="map-runtime/basemap.css">
  <link rel="stylesheet" href="print-fonts.css">`;

/**
 * Returns the element that the basemap fills, and the script for the end of the body. Throws if the chosen map can't be
 * used: plain ground in its place would say that nothing is there.
 */
export function buildVectorMapHtml({
  containerId,
  view,
  minZoom = MIN_ZOOM,
  maxZoom = MAX_ZOOM,
  theme = 'light',
  hasData = true,
}: VectorMap): { readonly container: Html; readonly script: Html } {
  if (!/^[A-Za-z][\w-]{0,63}$/.test(containerId)) {
    throw new TypeError('A safe vector map container ID is required.');
  }
  if (hasData && isMapUnusable()) {
    throw new QelError('QEL_MAP_RENDER_ERROR', 'The installed offline map cannot be used.');
  }
  const { glyphsUrl, spriteUrl } = MAP_VECTOR_PROVIDER;
  const options = {
    container: containerId,
    data: {
      ...resolveMapProviderOptions(view),
      ...(!hasData && { datasetId: OUTSIDE_COVERAGE }),
      glyphsUrl,
      spriteUrl,
    },
    view,
    minZoom,
    maxZoom,
    theme,
    preserveDrawingBuffer: true,
  };
  return {
    container: html`<div id="${containerId}" class="qel-vector-basemap"></div>`,
    script: html`${buildPageDataHtml(MAP_SNAPSHOT_OPTIONS_ID, options)}
      <script type="module" src="map-runtime/map-snapshot-page.js"></script>`,
  };
}

/** Data for the document's scripts, which must come after it. No text in it can end the element. */
export const buildPageDataHtml = (id: string, data: object): Html =>
  html`<script type="application/json" id="${id}">${trustedHtml(JSON.stringify(data).replaceAll('<', '\\u003c'))}</script>`;
