import { readSync } from 'node:fs';
import { inflateRawSync } from 'node:zlib';
import { METHOD } from '../app/src/utils/files/archives/zip-format.ts';
import {
  closeZipReader,
  getLocalEntryDataInfo,
  openZipReader,
} from '../app/src/utils/files/archives/zip-reader.ts';

/** Returns the content of every entry of an unencrypted ZIP, by name. A folder's name ends with "/". */
export function readZip(path: string): Map<string, Buffer> {
  const reader = openZipReader(path);
  try {
    return new Map(
      [...reader.entries.values()].map((entry) => {
        const { dataOffset, compSize, method } = getLocalEntryDataInfo(reader, entry);
        const data = Buffer.alloc(compSize);
        readSync(reader.fd, data, 0, compSize, dataOffset);
        return [entry.name, method === METHOD.deflated ? inflateRawSync(data) : data];
      }),
    );
  } finally {
    closeZipReader(reader);
  }
}
