import type { StyleSpecification, VectorTileSource } from 'maplibre-gl';
import type { MapPoint } from '../../src/shared/cases/map-records.ts';
import { QelError } from '../../src/shared/errors.ts';
import { MAX_ZOOM, type MapView, MIN_ZOOM, type PixelPoint } from '../../src/shared/maps/projection.ts';
import {
  MAP_VECTOR_PROVIDER,
  type MapProviderOptions,
  OUTSIDE_COVERAGE,
  offlineState,
  resolveMapProviderOptions,
  selectMapDataset,
} from '../../src/shared/maps/provider-policy.ts';
import { make } from '../page/elements.ts';
import { type BasemapRuntime, basemapRuntime } from './basemap-runtime.ts';

export interface BasemapData extends MapProviderOptions {
  readonly glyphsUrl: string;
  readonly spriteUrl: string;
}

interface StyleOptions {
  /** Dark unless given. */
  readonly theme?: 'light' | 'dark';
  readonly labels?: boolean;
}

export interface BasemapOptions extends StyleOptions {
  /** The element to fill, or its id. */
  readonly container: HTMLElement | string;
  readonly view: MapView;
  /** What to draw; by default what the provider policy picks for the view. */
  readonly data?: BasemapData;
  readonly minZoom?: number;
  readonly maxZoom?: number;
  /** Keeps the drawn image readable, which `capture` needs. */
  readonly preserveDrawingBuffer?: boolean;
  /** The basemap has been drawn for the first time after a start or a change of its data. */
  readonly onReady?: () => void;
  /** Everything in view has been drawn. */
  readonly onIdle?: () => void;
  /** The first failure after a start or a change of the data. */
  readonly onError?: (error: { readonly message: string }) => void;
}

/** The ground under a view's own pins and shapes. It has no controls: the view moves it. */
export interface BasemapHandle {
  /** Draws the view at once, so that basemap and pins move in the same frame. Call it once per frame. */
  setView(view: MapView): void;
  getView(): MapView;
  /** In pixels of the container. */
  project(point: MapPoint): PixelPoint;
  unproject(point: PixelPoint): MapPoint;
  resize(): void;
  getCanvas(): HTMLCanvasElement | undefined;
  /** A PNG as a data URL. */
  capture(): string;
  loaded(): boolean;
  /** Whether a map is seen at this point, or will be in a moment. */
  showsMapAt(point: MapPoint): boolean;
  destroy(): void;
}

declare global {
  interface WindowEventMap {
    /** The user has chosen another source of maps, and the provider policy knows it. */
    'qel:map-source-changed': Event;
  }
}

/** The renderer's world is 512 pixels wide at its zoom 0, ours 256. */
const appZoomToRendererZoom = (zoom: number): number => zoom - 1;
const rendererZoomToAppZoom = (zoom: number): number => zoom + 1;

/** A map that shows nothing for longer is missing, for instance because its service doesn't answer. */
const PATIENCE_MS = 5000;

const fail = (code: string): QelError => new QelError(code, code);

const currentData = (view: MapView): BasemapData => ({
  ...resolveMapProviderOptions(view),
  glyphsUrl: MAP_VECTOR_PROVIDER.glyphsUrl,
  spriteUrl: MAP_VECTOR_PROVIDER.spriteUrl,
});

let users = 0;

function requireRuntime(): BasemapRuntime {
  const runtime = basemapRuntime();
  if (!runtime) throw fail('QEL_MAP_RUNTIME_UNAVAILABLE');
  return runtime;
}

/** The directories of tile archives are kept in memory only while a basemap lives. */
function useRuntime(): BasemapRuntime {
  const runtime = requireRuntime();
  if (users++ === 0) {
    runtime.addProtocol('pmtiles', new runtime.Protocol().tile);
    runtime.addProtocol('qel-map', async ({ url, type }, { signal }) => {
      const response = await fetch(url, { signal });
      if (!response.ok) throw new Error(`${response.status} ${url}`);
      return { data: type === 'json' ? await response.json() : await response.arrayBuffer() };
    });
  }
  return runtime;
}

function releaseRuntime({ removeProtocol }: BasemapRuntime): void {
  if (--users > 0) return;
  removeProtocol('pmtiles');
  removeProtocol('qel-map');
}

/** Throws an error whose message is its code. */
function create(options: BasemapOptions): BasemapHandle {
  const container =
    typeof options.container === 'string' ? document.getElementById(options.container) : options.container;
  if (!container) throw fail('QEL_MAP_CONTAINER_UNAVAILABLE');
  const runtime = useRuntime();
  try {
    return createIn(container, options, runtime);
  } catch (error) {
    releaseRuntime(runtime);
    throw error;
  }
}

function createIn(container: HTMLElement, options: BasemapOptions, runtime: BasemapRuntime): BasemapHandle {
  const { view, minZoom = MIN_ZOOM, maxZoom = MAX_ZOOM, preserveDrawingBuffer = false } = options;
  let data = options.data ?? currentData(view);
  let isReadyPending = true;
  let hasFailed = false;
  let hasOldTiles = false;
  let isDestroyed = false;
  /** When the map began to load what is in view; null if all of it is there. */
  let loadingSince: number | null = performance.now();

  const map = new runtime.RendererMap({
    container,
    style: buildStyle(data, options),
    center: [view.lng, view.lat],
    zoom: appZoomToRendererZoom(view.zoom),
    minZoom: appZoomToRendererZoom(minZoom),
    maxZoom: appZoomToRendererZoom(maxZoom),
    // By default, the renderer moves a view that shows more than the world, and the pins no longer match the ground.
    transformConstrain: (center, zoom) => ({ center, zoom }),
    interactive: false,
    attributionControl: false,
    canvasContextAttributes: { preserveDrawingBuffer },
    fadeDuration: 0,
    trackResize: false,
  });
  const notice = make('div', { class: 'maps-offline-coverage', role: 'status', hidden: true });
  container.append(notice);
  showCredits();
  showCoverage(view);

  map.setMissingStyleImageResolver((id) => {
    if (id.trim() && !map.hasImage(id)) map.addImage(id, placeholderImage(), { pixelRatio: 2 });
  });
  map.on('error', ({ error }) => {
    if (hasFailed) return;
    hasFailed = true;
    options.onError?.(error ?? fail('QEL_MAP_RENDER_ERROR'));
  });
  map.on('idle', () => {
    if (hasOldTiles) {
      hasOldTiles = false;
      map.refreshTiles(runtime.SOURCE);
      map.triggerRepaint(); // Without any tile in view, no other frame would follow.
      return;
    }
    loadingSince = null;
    if (!hasFailed && isReadyPending) {
      isReadyPending = false;
      options.onReady?.();
    }
    options.onIdle?.();
  });
  // A style needs a moment before its source can be changed.
  map.on('styledata', () => useDatasetFor(getView()));
  const observer = new ResizeObserver(resize);
  observer.observe(container);
  addEventListener('qel:map-source-changed', restyle);

  function getView(): MapView {
    const { lat, lng } = map.getCenter();
    return { lat, lng, zoom: rendererZoomToAppZoom(map.getZoom()) };
  }

  function showCredits(): void {
    const credits = container.closest('.map-area')?.querySelector('.maps-attribution');
    if (credits) credits.textContent = MAP_VECTOR_PROVIDER.attributionText;
  }

  function showCoverage(next: MapView): void {
    const isUnavailable = Boolean(selectMapDataset(next).unavailable);
    notice.textContent = offlineState().map ? 'Outside installed map coverage' : 'No offline map loaded';
    notice.hidden = !isUnavailable;
    container.classList.toggle('maps-offline-unavailable', isUnavailable);
  }

  /** A basemap that was created for another map set, such as that of a locked map, keeps its dataset. */
  function useDatasetFor(next: MapView): void {
    const wanted = resolveMapProviderOptions(next);
    if (wanted.mapSetId !== data.mapSetId || wanted.datasetId === data.datasetId) return;
    const source = map.getSource<VectorTileSource>(runtime.SOURCE);
    const hasNoSource = [data.datasetId, wanted.datasetId].includes(OUTSIDE_COVERAGE);
    if (!source && !hasNoSource) return;
    startAnew(wanted);
    if (hasNoSource) return void map.setStyle(buildStyle(data, options));
    source?.setUrl(`pmtiles://${data.archiveUrl}`);
    // The renderer asks the old archive for this view's tiles until it has read the new one's header, and keeps them.
    hasOldTiles = true;
  }

  function restyle(): void {
    startAnew(currentData(getView()));
    map.setStyle(buildStyle(data, options));
    showCredits();
    showCoverage(getView());
  }

  function startAnew(next: Partial<BasemapData>): void {
    data = { ...data, ...next };
    hasFailed = false;
    isReadyPending = true;
    hasOldTiles = false;
    loadingSince = performance.now();
  }

  function resize(): void {
    if (!isDestroyed) map.resize().redraw();
  }

  return Object.freeze({
    setView(next) {
      if (isDestroyed) return;
      showCoverage(next);
      loadingSince ??= performance.now();
      map.jumpTo({
        center: [next.lng, next.lat],
        zoom: appZoomToRendererZoom(next.zoom),
        bearing: 0,
        pitch: 0,
      });
      useDatasetFor(next);
      map.redraw();
    },
    getView,
    project({ lat, lng }) {
      const { x, y } = map.project([lng, lat]);
      return { x, y };
    },
    unproject({ x, y }) {
      const { lat, lng } = map.unproject([x, y]);
      return { lat, lng };
    },
    resize,
    getCanvas: () => (isDestroyed ? undefined : map.getCanvas()),
    capture: () => map.getCanvas().toDataURL('image/png'),
    loaded: () => !isDestroyed && map.loaded(),
    showsMapAt({ lat, lng }) {
      if (isDestroyed) return false;
      if (map.queryRenderedFeatures(map.project([lng, lat])).length) return true;
      const isLate = loadingSince !== null && performance.now() - loadingSince > PATIENCE_MS;
      return !hasFailed && !isLate; // On the open sea, nothing may be drawn.
    },
    destroy() {
      if (isDestroyed) return;
      isDestroyed = true;
      observer.disconnect();
      removeEventListener('qel:map-source-changed', restyle);
      notice.remove();
      container.classList.remove('maps-offline-unavailable');
      map.remove();
      releaseRuntime(runtime);
    },
  } satisfies BasemapHandle);
}

function buildStyle(
  { datasetId, archiveUrl, glyphsUrl, spriteUrl }: BasemapData,
  { theme = 'dark', labels = true }: StyleOptions = {},
): StyleSpecification {
  // A source without an archive would count as a failure, and a map without any data could never be locked.
  if (datasetId === OUTSIDE_COVERAGE) return { version: 8, sources: {}, layers: [] };
  const { QelProtomapsStyles, SOURCE } = requireRuntime();
  const { base, labels: texts } = QelProtomapsStyles[theme];
  return {
    version: 8,
    ...(labels && { glyphs: glyphsUrl, sprite: spriteUrl }),
    sources: {
      [SOURCE]: {
        type: 'vector',
        url: `pmtiles://${archiveUrl}`,
        attribution: 'Protomaps (C) OpenStreetMap contributors',
      },
    },
    layers: labels ? [...base, ...texts] : base,
  };
}

/** A white dot in a slate disc, for icons that the sprite lacks. */
function placeholderImage(): ImageData {
  const size = 16;
  const image = new ImageData(size, size);
  for (let pixel = 0; pixel < size * size; pixel++) {
    const distance = Math.hypot((pixel % size) - 7.5, Math.floor(pixel / size) - 7.5);
    if (distance > 6.5) continue;
    image.data.set(distance <= 3.5 ? [255, 255, 255, 255] : [71, 85, 105, 255], pixel * 4);
  }
  return image;
}

export const QelBasemapAdapter = Object.freeze({
  create,
  buildStyle,
  appZoomToRendererZoom,
  rendererZoomToAppZoom,
});
