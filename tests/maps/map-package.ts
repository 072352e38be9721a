/** Makes small offline map packages. */
import { createHash, createPrivateKey, createPublicKey, sign } from 'node:crypto';
import { closeSync, openSync } from 'node:fs';
import type {
  MapPackageEnvelope,
  MapPackageFile,
  MapPackageManifest,
} from '../../app/src/maps/package/manifest.ts';
import { storing } from '../../app/src/utils/files/archives/entry-encoders.ts';
import { createZipWriter, type TakeChunk } from '../../app/src/utils/files/archives/zip-writer.ts';
import { TOWN, tileArchive, townArchive, WORLD, worldArchive } from './tile-archive.ts';

/** Always the same key, so that packages made on different days belong together. */
const privateKey = createPrivateKey({
  key: Buffer.concat([Buffer.from('302e020100300506032b657004220420', 'hex'), Buffer.alloc(32, 'map')]),
  format: 'der',
  type: 'pkcs8',
});
const KEY_ID = 'test-maps';
/** What `offline-map-keys.json` has to hold for these packages. */
export const TEST_KEYS = {
  [KEY_ID]: createPublicKey(privateKey).export({ format: 'pem', type: 'spki' }).toString(),
};

/** The files of a package by their names. A large one is a list of chunks, which may be the same memory. */
export type MapFiles = Readonly<Record<string, Buffer | readonly Buffer[]>>;

const PIXEL = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNkYPhfDwAChwGA60e6kgAAAABJRU5ErkJggg==',
  'base64',
);
/** No font at all: the renderer can't read it, and draws the letters with the system's fonts. */
const NO_FONT = Buffer.from('none');

/** Everything that a package must have but the two tile archives. */
const supportFiles: MapFiles = {
  ...Object.fromEntries(
    ['', '@2x'].flatMap((scale) => [
      [`sprites/v4/light${scale}.json`, Buffer.from('{}')],
      [`sprites/v4/light${scale}.png`, PIXEL],
    ]),
  ),
  ...Object.fromEntries(
    ['Regular', 'Medium', 'Italic'].map((style) => [`glyphs/Noto Sans ${style}/0-255.pbf`, NO_FONT]),
  ),
  'licenses/Outlines.txt': Buffer.from('The outlines of the countries are in the public domain.\n'),
};

const emptyArchive = (minZoom: number) =>
  tileArchive(new Map([[0, Buffer.from('tile')]]), { bounds: WORLD, minZoom, maxZoom: minZoom });

/** The files of a package that takes no time to make and shows nothing. */
export const emptyMap: MapFiles = {
  'ranges/world.pmtiles': emptyArchive(0),
  'ranges/town.pmtiles': emptyArchive(9),
  ...supportFiles,
};

/** The files of a package that shows the countries of the world, and one town in the Swiss midlands. */
export const drawnMap = (): MapFiles => ({
  'ranges/world.pmtiles': worldArchive(),
  'ranges/town.pmtiles': townArchive(),
  ...supportFiles,
});

const sizeOf = (content: MapFiles[string]): number =>
  [content].flat().reduce((size, chunk) => size + chunk.length, 0);

export const describeFiles = (files: MapFiles): MapPackageFile[] =>
  Object.entries(files).map(([name, content]) => {
    const hash = createHash('sha256');
    for (const chunk of [content].flat()) hash.update(chunk);
    return { name, size: sizeOf(content), sha256: hash.digest('hex') };
  });

export const describeMap = (
  files: readonly MapPackageFile[],
  changes: Partial<MapPackageManifest> = {},
): MapPackageManifest => ({
  formatVersion: 1,
  schema: 'protomaps-v4',
  id: 'test-world',
  name: 'Test world',
  version: '1.0',
  dataDate: '2026-08-21',
  generation: 1,
  attribution: 'Made for tests',
  sourceSha256: '0'.repeat(64),
  minimumAppVersion: '0.1.0',
  files,
  datasets: [
    { id: 'world', role: 'overview', bounds: WORLD, minZoom: 0, maxZoom: 8 },
    { id: 'town', role: 'detail', bounds: TOWN, minZoom: 9, maxZoom: 15 },
  ],
  ...changes,
});

/** Signs anything, also what no publisher would sign. */
export function signManifest(manifest: unknown): MapPackageEnvelope {
  const payload = Buffer.from(typeof manifest === 'string' ? manifest : JSON.stringify(manifest));
  const signature = sign(null, payload, privateKey).toString('base64');
  return { payload: payload.toString('base64'), signature, keyId: KEY_ID };
}

/** Writes a package, by default the empty one, and returns its path. */
export async function writeMapPackage(
  path: string,
  {
    files = emptyMap,
    ...changes
  }: { readonly files?: MapFiles } & Partial<Omit<MapPackageManifest, 'files'>> = {},
): Promise<string> {
  const envelope = signManifest(describeMap(describeFiles(files), changes));
  const archive = openSync(path, 'w');
  try {
    const writer = createZipWriter(archive);
    const manifest = Buffer.from(JSON.stringify(envelope));
    for (const [name, content] of Object.entries({ 'manifest.json': manifest, ...files })) {
      const read = async (take: TakeChunk) => {
        for (const chunk of [content].flat()) await take(chunk);
      };
      await writer.addFile({ name, modified: new Date(), size: sizeOf(content), read }, storing);
    }
    writer.finish();
  } finally {
    closeSync(archive);
  }
  return path;
}
