/** For tests: builds ZIP archives byte by byte, including wrong ones. */
import { crc32, deflateRawSync } from 'node:zlib';

/** An entry, with overrides that make the archive describe it wrongly. */
export interface Entry {
  readonly name: string;
  readonly data?: Buffer;
  readonly method?: number;
  readonly flags?: number;
  readonly attributes?: number;
  readonly size?: number;
  readonly sum?: number;
  /** The name in its local header. */
  readonly ownName?: string;
  /** Where its bytes are, when they lie within those of another entry. */
  readonly offset?: number;
  readonly extra?: Buffer;
  /** Counted as its data, but behind the end of the compressed bytes. */
  readonly tail?: Buffer;
  /** Leaves it out of the directory. */
  readonly isHidden?: boolean;
}

export const numbers = (bytes: 2 | 4, ...values: number[]): Buffer =>
  Buffer.concat(
    values.map((value) => {
      const number = Buffer.alloc(bytes);
      number.writeUIntLE(value, 0, bytes);
      return number;
    }),
  );

export function writeEntry(entry: Entry, at: number): { readonly bytes: Buffer; readonly record: Buffer } {
  const { name, data = Buffer.from('data'), method = 8, flags = 0, attributes = 0, ownName = name } = entry;
  const { extra = Buffer.alloc(0), tail = Buffer.alloc(0) } = entry;
  const packed = Buffer.concat([method === 8 ? deflateRawSync(data) : data, tail]);
  const sum = entry.sum ?? crc32(data);
  const fields = (text: string) => [
    numbers(2, 20, flags, method, 0, 0),
    numbers(4, sum, packed.length, entry.size ?? data.length),
    numbers(2, Buffer.byteLength(text), extra.length),
  ];
  const bytes = Buffer.concat([
    numbers(4, 0x04034b50),
    ...fields(ownName),
    Buffer.from(ownName),
    extra,
    packed,
  ]);
  const place = numbers(4, attributes, entry.offset ?? at);
  const record = [numbers(4, 0x02014b50), numbers(2, 20), ...fields(name), numbers(2, 0, 0, 0), place];
  return { bytes, record: Buffer.concat([...record, Buffer.from(name), extra]) };
}

export function archiveOf(
  entries: readonly Entry[],
  { disk = 0, count = entries.filter(({ isHidden }) => !isHidden).length } = {},
): Buffer {
  let bytes = Buffer.alloc(0);
  let directory = Buffer.alloc(0);
  for (const entry of entries) {
    const written = writeEntry(entry, bytes.length);
    if (entry.offset === undefined) bytes = Buffer.concat([bytes, written.bytes]);
    if (!entry.isHidden) directory = Buffer.concat([directory, written.record]);
  }
  const end = [
    numbers(2, disk, disk, count, count),
    numbers(4, directory.length, bytes.length),
    numbers(2, 0),
  ];
  return Buffer.concat([bytes, directory, numbers(4, 0x06054b50), ...end]);
}
