/** The map renderer and the reader of tile archives, in a file of their own: they are larger than the rest of the page. */
export { addProtocol, Map as RendererMap, removeProtocol, setWorkerUrl } from 'maplibre-gl';
export { Protocol } from 'pmtiles';
