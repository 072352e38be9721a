import { IncrementalSha256 } from './sha256.ts';

export interface HashResult {
  readonly actualHash: string;
  readonly actualSizeBytes: number;
}

type ByteStream = ReadableStream<Uint8Array>;

const BUFFER_BYTES = 1024 * 1024;

/** `onProgress` is awaited after every chunk, with the bytes read so far. */
export async function hashReadableStream(
  stream: ByteStream,
  onProgress: (bytesSoFar: number) => unknown,
): Promise<HashResult> {
  const hash = new IncrementalSha256();
  let actualSizeBytes = 0;
  await forEachChunk(stream, (chunk) => {
    hash.update(chunk);
    actualSizeBytes += chunk.length;
    return onProgress(actualSizeBytes);
  });
  return { actualHash: hash.hex(), actualSizeBytes };
}

/** Reads UTF-8 text. Returns null as soon as the stream turns out longer than the limit. */
export async function readStreamText(stream: ByteStream, maxBytes: number): Promise<string | null> {
  const decoder = new TextDecoder();
  let text = '';
  let byteCount = 0;
  await forEachChunk(stream, (chunk) => {
    byteCount += chunk.length;
    text += decoder.decode(chunk, { stream: true });
    return byteCount <= maxBytes;
  });
  return byteCount > maxBytes ? null : text + decoder.decode();
}

/** Stops when `use` returns false. A chunk is valid only until `use` has ended. */
async function forEachChunk(stream: ByteStream, use: (chunk: Uint8Array) => unknown): Promise<void> {
  const reader = openReader(stream);
  try {
    for (let next = await reader.read(); !next.done; next = await reader.read()) {
      if ((await use(next.value)) === false) return;
    }
  } finally {
    await reader.cancel(); // A stream that has failed rejects with the same error as its read.
  }
}

/** Reading into one reused buffer is several times faster, but not every stream allows it. */
function openReader(stream: ByteStream): Pick<ReadableStreamDefaultReader<Uint8Array>, 'read' | 'cancel'> {
  let reader: ReadableStreamBYOBReader;
  try {
    reader = stream.getReader({ mode: 'byob' });
  } catch {
    return stream.getReader();
  }
  let buffer = new ArrayBuffer(BUFFER_BYTES);
  return {
    cancel: () => reader.cancel(),
    async read() {
      const next = await reader.read(new Uint8Array(buffer));
      if (next.value) buffer = next.value.buffer;
      return next;
    },
  };
}
