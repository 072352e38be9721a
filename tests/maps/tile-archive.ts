/** Makes small PMTiles archives: the outlines of the world's countries, and a town that doesn't exist. */
import { createRequire } from 'node:module';
import { gzipSync } from 'node:zlib';
import { GeoJSONVT } from '@maplibre/geojson-vt';
import { fromGeojsonVt } from '@maplibre/vt-pbf';
import { zxyToTileId } from 'pmtiles';
import { feature, mesh } from 'topojson-client';
import type { GeometryCollection, Topology } from 'topojson-specification';

type Bounds = readonly [west: number, south: number, east: number, north: number];
type Layers = Readonly<Record<string, GeoJSON.FeatureCollection>>;

/**
 * The fixed length of a PMTiles version 3 header. The first section starts right behind it.
 */
const HEADER_BYTES = 127;
const GZIP = 2;
const VECTOR_TILES = 1;
export const WORLD: Bounds = [-180, -85, 180, 85];
/** In the Swiss midlands, since the outlines of the world are too coarse for a coast. */
export const TOWN: Bounds = [7.3, 46.85, 7.6, 47.05];

interface Range {
  readonly bounds: Bounds;
  readonly minZoom: number;
  readonly maxZoom: number;
}

/**
 * Writes seven bits per byte, lowest first, with 128 added while more follow: 300 becomes 172, 2.
 * Division instead of bit shifts keeps values beyond 32 bits intact.
 */
function varint(value: number): number[] {
  return value < 128 ? [value] : [(value % 128) + 128, ...varint(Math.floor(value / 128))];
}

/** The tiles by their ids. All of them are in the root directory, so there can't be more than a few thousand. */
export function tileArchive(
  tiles: ReadonlyMap<number, Uint8Array>,
  { bounds, minZoom, maxZoom }: Range,
): Buffer {
  // The directory stores each id as the distance from the one before, which must not be negative.
  const sorted = [...tiles].sort(([one], [other]) => one - other);
  // The directory is written column by column: count, id distances, run lengths, byte lengths,
  // offsets. Ids 5, 6 and 9 are stored as 5, 1, 3. An offset is stored plus one, so the first
  // tile's 1 means the start of the data.
  const directory = gzipSync(
    Uint8Array.from([
      ...varint(sorted.length),
      ...sorted.flatMap(([id], index) => varint(id - (sorted[index - 1]?.[0] ?? 0))),
      ...sorted.flatMap(() => varint(1)),
      ...sorted.flatMap(([, data]) => varint(data.length)),
      ...sorted.flatMap((_, index) => varint(index ? 0 : 1)), // 0: right behind the tile before.
    ]),
  );
  const metadata = gzipSync('{}');
  // Must keep the directory's order, because the offsets say only that a tile follows its
  // predecessor.
  const data = Buffer.concat(sorted.map(([, tile]) => tile));

  const header = Buffer.alloc(HEADER_BYTES);
  header.write('PMTiles\x03', 'latin1');
  let offset = HEADER_BYTES;
  // Root directory, metadata, leaf directories (none) and tile data, each with an offset and a
  // length of eight bytes. If the directory takes 100 bytes, it is entered as 127 and 100, and the
  // metadata starts at 227.
  for (const [index, section] of [directory, metadata, Buffer.alloc(0), data].entries()) {
    header.writeBigUInt64LE(BigInt(offset), 8 + 16 * index);
    header.writeBigUInt64LE(BigInt(section.length), 16 + 16 * index);
    offset += section.length;
  }
  // Addressed tiles, directory entries and distinct contents. The three are equal because each
  // entry covers one tile and has its own data.
  for (const at of [72, 80, 88]) header.writeBigUInt64LE(BigInt(sorted.length), at);
  // The leading 1 declares the data clustered, that is, in the order of the ids. The two
  // compressions are those of the directory and of the tiles.
  header.set([1, GZIP, GZIP, VECTOR_TILES, minZoom, maxZoom], 96);
  // Degrees are stored as signed 32-bit integers in units of 1e-7: 7.3 becomes 73000000, and even
  // 180 fits. The order of `Bounds` is the order in the header.
  for (const [index, degrees] of bounds.entries())
    header.writeInt32LE(Math.round(degrees * 1e7), 102 + 4 * index);
  return Buffer.concat([header, directory, metadata, data]);
}

/**
 * Cuts the layers into the tiles that touch the bounds at each zoom, and packs them. A layer
 * without features in a tile is left out of it, and a tile without layers is left out of the
 * archive.
 */
function drawArchive(layers: Layers, range: Range): Buffer {
  const { bounds, minZoom, maxZoom } = range;
  const [west, south, east, north] = bounds;
  // Only zoom 0 is cut in advance. `getTile` cuts deeper tiles when they are asked for.
  const indexes = Object.entries(layers).map(
    ([name, data]) => [name, new GeoJSONVT(data, { maxZoom, indexMaxZoom: 0 })] as const,
  );
  const tiles = new Map<number, Uint8Array>();
  for (let zoom = minZoom; zoom <= maxZoom; zoom++) {
    // Longitude 180 would give the column after the last one, 8 at zoom 3, so it is held at 7. The
    // town's 7.3 to 7.6 is column 266 at zoom 9 and columns 2131 to 2134 at zoom 12.
    const column = (lng: number) => Math.min(2 ** zoom - 1, Math.floor(((lng + 180) / 360) * 2 ** zoom));
    // The Web Mercator row, counted from the north, which is why the loop below starts at `north`.
    // There is no clamp: latitudes have to stay within about 85.05 degrees, as those of `WORLD`
    // do.
    const row = (lat: number) => {
      const angle = (lat * Math.PI) / 180;
      return Math.floor((0.5 - Math.asinh(Math.tan(angle)) / Math.PI / 2) * 2 ** zoom);
    };
    for (let x = column(west); x <= column(east); x++) {
      for (let y = row(north); y <= row(south); y++) {
        const drawn = indexes.flatMap(([name, index]) => {
          const tile = index.getTile(zoom, x, y);
          return tile?.features.length ? [[name, tile] as const] : [];
        });
        if (drawn.length)
          tiles.set(
            zxyToTileId(zoom, x, y),
            gzipSync(fromGeojsonVt(Object.fromEntries(drawn), { version: 2, extent: 4096 })),
          );
      }
    }
  }
  return tileArchive(tiles, range);
}

const collect = (features: GeoJSON.Feature[]): GeoJSON.FeatureCollection => ({
  type: 'FeatureCollection',
  features,
});

const drawn = (geometry: GeoJSON.Geometry, properties: object = {}): GeoJSON.Feature => ({
  type: 'Feature',
  geometry,
  properties,
});

/** The countries of the world with their names, from public-domain data. */
export function worldArchive(): Buffer {
  const world: Topology<{ countries: GeometryCollection<{ name: string }>; land: GeometryCollection }> =
    createRequire(import.meta.url)('world-atlas/countries-110m.json');
  const { countries, land } = world.objects;
  // Keeps only lines between two different countries. A coast belongs to one country, which `mesh`
  // then passes as both arguments.
  const borders = mesh(world, countries, (one, other) => one !== other);
  return drawArchive(
    {
      earth: collect(
        feature(world, land).features.flatMap(({ geometry }) =>
          partsOf(geometry).map((part) => drawn({ type: 'Polygon', coordinates: part.map(unroll) })),
        ),
      ),
      boundaries: collect([drawn(borders, { kind: 'country', kind_detail: 2 })]),
      places: collect(feature(world, countries).features.map(nameCountry)),
    },
    { bounds: WORLD, minZoom: 0, maxZoom: 3 },
  );
}

const partsOf = (geometry: GeoJSON.Geometry): GeoJSON.Position[][][] =>
  geometry.type === 'MultiPolygon'
    ? geometry.coordinates
    : geometry.type === 'Polygon'
      ? [geometry.coordinates]
      : [];

/** Draws a coast on beyond 180 degrees instead of back across the whole map, and closes the one around the pole. */
function unroll(ring: readonly GeoJSON.Position[]): GeoJSON.Position[] {
  // Whole turns added so far, in degrees. From 179 to -179 the step is -358, so 360 is added and
  // the point lands at 181. Steps compare the original longitudes, not the shifted ones.
  let turn = 0;
  const unrolled = ring.map(([lng = 0, lat = 0], index) => {
    const step = lng - (ring[index - 1]?.[0] ?? lng);
    if (Math.abs(step) > 180) turn -= Math.sign(step) * 360;
    return [lng + turn, lat];
  });
  const [first = []] = unrolled;
  // A ring that crosses and comes back ends with 0 and is complete. One that circles the pole ends
  // a full turn away, so it is led down to latitude -90, back along it and up to its first point.
  return turn ? [...unrolled, [(first[0] ?? 0) + turn, -90], [first[0] ?? 0, -90], first] : unrolled;
}

/** Puts the name into the middle of the largest part. */
function nameCountry({ geometry, properties }: GeoJSON.Feature): GeoJSON.Feature {
  // Size is the number of points in the outer ring, not the area.
  const [outline = []] = partsOf(geometry)
    .map(([ring = []]) => unroll(ring))
    .sort((one, other) => other.length - one.length);
  // The centre of the bounding box. It needs the unrolled outline: longitudes 170 and -170 would
  // otherwise meet at 0 instead of 180.
  const middle = [0, 1].map((axis) => {
    const values = outline.map((position) => position[axis] ?? 0);
    return (Math.min(...values) + Math.max(...values)) / 2;
  });
  return drawn(
    { type: 'Point', coordinates: middle },
    { kind: 'country', 'name:en': properties?.name, min_zoom: 0, population_rank: 9 },
  );
}

/** A chessboard of streets with a park and a lake. */
export function townArchive(): Buffer {
  const [west, south, east, north] = TOWN;
  const box = (left: number, low: number, right: number, high: number): GeoJSON.Polygon => ({
    type: 'Polygon',
    coordinates: [
      [
        [left, low],
        [right, low],
        [right, high],
        [left, high],
        [left, low],
      ],
    ],
  });
  // Leaves out the end: 7.3 to 7.6 gives 30 values up to 7.59. Rounding keeps a quotient just
  // below 30 from losing a street, and multiplying keeps errors from adding up.
  const steps = (from: number, to: number) =>
    Array.from({ length: Math.round((to - from) / 0.01) }, (_, step) => from + step * 0.01);
  // Every fifth street, from the first on, is a major road. Numbering starts anew for each
  // direction, so crossing streets can share a name.
  const street = (coordinates: number[][], index: number) =>
    drawn(
      { type: 'LineString', coordinates },
      { kind: index % 5 ? 'minor_road' : 'major_road', name: `Street ${index + 1}`, min_zoom: 0 },
    );
  // The ground reaches a degree beyond the bounds, since the outermost tiles are wider than the
  // town and would otherwise have bare edges.
  return drawArchive(
    {
      earth: collect([drawn(box(west - 1, south - 1, east + 1, north + 1))]),
      landuse: collect([drawn(box(7.41, 46.93, 7.43, 46.95), { kind: 'park' })]),
      water: collect([drawn(box(7.46, 46.96, 7.49, 46.98), { kind: 'lake', name: 'Lake' })]),
      roads: collect([
        ...steps(west, east).map((lng, index) =>
          street(
            [
              [lng, south],
              [lng, north],
            ],
            index,
          ),
        ),
        ...steps(south, north).map((lat, index) =>
          street(
            [
              [west, lat],
              [east, lat],
            ],
            index,
          ),
        ),
      ]),
      places: collect([
        drawn(
          { type: 'Point', coordinates: [7.45, 46.95] },
          { kind: 'locality', name: 'Town', min_zoom: 0, population_rank: 9 },
        ),
      ]),
    },
    { bounds: TOWN, minZoom: 9, maxZoom: 12 },
  );
}
