import { offlineMapError } from '../offline-map-error.ts';

const HEADER_BYTES = 127;
/** Readers fetch the header and the root directory with one request of this length. */
const FIRST_READ_BYTES = 16_384n;
const VERSION = 3;
const VECTOR_TILES = 1;
/** Where the header gives the offset and the length of each section; the root directory comes first. */
const SECTIONS = [8, 24, 40, 56];

/** Checks the header of a PMTiles archive of this size. `start` holds at least its first bytes. */
export function validatePmtiles(start: Uint8Array, size: number): void {
  const header = Buffer.from(start.buffer, start.byteOffset, Math.min(start.length, HEADER_BYTES));
  const isSupported =
    header.length === HEADER_BYTES &&
    header.toString('latin1', 0, 7) === 'PMTiles' &&
    header[7] === VERSION &&
    header[99] === VECTOR_TILES;
  if (!isSupported) throw offlineMapError('map_pmtiles_format');
  for (const at of SECTIONS) {
    const [offset, length] = [header.readBigUInt64LE(at), header.readBigUInt64LE(at + 8)];
    if (offset + length > size || (length && offset < HEADER_BYTES)) {
      throw offlineMapError('map_pmtiles_bounds');
    }
  }
  if (header.readBigUInt64LE(8) + header.readBigUInt64LE(16) > FIRST_READ_BYTES) {
    throw offlineMapError('map_pmtiles_root');
  }
}
