/*
 * Recognizes images by MIME type or file extension, for deciding whether a stored file gets a
 * thumbnail.
 */
import type { EvidenceItem } from '../cases/evidence-item.ts';
import { readRecord, readText } from '../values/read.ts';

export function isImageEvidenceLike(entry: unknown): boolean {
  const { mimeType, mime_type, filename, storedName, originalName, relativePath } = readRecord(entry);
  // Only the first non-empty name is tested; an image extension suffices even when the MIME type
  // says otherwise.
  const name = readText(filename || storedName || originalName || relativePath);
  return /^image\//i.test(readText(mimeType || mime_type)) || /\.(jpe?g|png|gif|bmp|webp|svg)$/i.test(name);
}

/** Whether the export preview shows the item's stored file as a picture. */
export const hasThumbnail = (item: Pick<EvidenceItem, 'path'>): boolean =>
  item.path !== '' && isImageEvidenceLike(item);
