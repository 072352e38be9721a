import { IncrementalSha256 } from './sha256.ts';

export interface HashResult {
  readonly actualHash: string;
  readonly actualSizeBytes: number;
}

type ByteStream = ReadableStream<Uint8Array>;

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

/** Stops when `use` returns false. */
async function forEachChunk(stream: ByteStream, use: (chunk: Uint8Array) => unknown): Promise<void> {
  // Not `mode: 'byob'`, which is faster: Chromium loses such reads when it clears up memory, and never answers them.
  const reader = stream.getReader();
  try {
    for (let next = await reader.read(); !next.done; next = await reader.read()) {
      if ((await use(next.value)) === false) return;
    }
  } finally {
    await reader.cancel(); // A stream that has failed rejects with the same error as its read.
  }
}
