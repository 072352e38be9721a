const JPEG_START = 0xffd8;
const JPEG_EXIF = 0xffe1;
const JPEG_SCAN = 0xffda;
const PNG_HEADER = 8;
/** Length, type and checksum. */
const PNG_FRAME = 12;

/**
 * Returns the parts of a JPEG or PNG file without its EXIF data. The browser would turn the photo of a phone by them,
 * whatever one asks of it, and the building plan's stored proportions are those of the unturned image.
 */
export function withoutExif(bytes: Uint8Array<ArrayBuffer>): readonly Uint8Array<ArrayBuffer>[] {
  const data = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const parts: Uint8Array<ArrayBuffer>[] = [];
  let kept = 0;
  const cut = (from: number, to: number) => {
    parts.push(bytes.subarray(kept, from));
    kept = to;
  };
  if (data.byteLength > 4 && data.getUint16(0) === JPEG_START) {
    for (let at = 2; at + 4 <= data.byteLength; ) {
      const marker = data.getUint16(at);
      if (marker === 0xffff) {
        at += 1; // Fill bytes may stand before a marker.
        continue;
      }
      if (marker < 0xff00 || marker === JPEG_SCAN) break;
      const end = at + 2 + data.getUint16(at + 2);
      if (marker === JPEG_EXIF) cut(at, end);
      at = end;
    }
  } else {
    for (let at = PNG_HEADER; at + PNG_FRAME <= data.byteLength; ) {
      const end = at + PNG_FRAME + data.getUint32(at);
      if (String.fromCharCode(...bytes.subarray(at + 4, at + 8)) === 'eXIf') cut(at, end);
      at = end;
    }
  }
  return [...parts, bytes.subarray(kept)];
}
