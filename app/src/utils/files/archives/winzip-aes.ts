/** WinZip AES-256. An entry's data is: salt, password verifier, encrypted bytes, authentication code. */

import { createCipheriv, createHmac, pbkdf2, randomBytes, timingSafeEqual } from 'node:crypto';
import { buffer } from 'node:stream/consumers';
import { promisify } from 'node:util';
import { QelError } from '../../../shared/errors.ts';
import type { EntryEncoder } from './entry-encoders.ts';
import { EXTRA_ID, FLAG, METHOD } from './zip-format.ts';
import {
  createEntryDigest,
  type EntryReadOptions,
  readRange,
  throwIfCancelled,
  type ZipEntryDigest,
} from './zip-reader.ts';

const SALT_BYTES = 16;
const PASSWORD_VERIFIER_BYTES = 2;
const AUTH_CODE_BYTES = 10;
const HEAD_BYTES = SALT_BYTES + PASSWORD_VERIFIER_BYTES;
const ENCRYPTION_KEY_BYTES = 32;
const DERIVED_KEY_BYTES = 2 * ENCRYPTION_KEY_BYTES + PASSWORD_VERIFIER_BYTES;
const KEY_ITERATIONS = 1000;
const BLOCK_BYTES = 16;
/** Small enough to stay in the processor's cache. */
const KEY_STREAM_BYTES = 64 * 1024;
const AES_VERSION_NEEDED = 51;
/** Header id and length; AE-2; vendor "AE"; strength 3 (AES-256); the real method. */
const AES_EXTRA = Buffer.from([
  EXTRA_ID.winZipAes & 0xff,
  EXTRA_ID.winZipAes >> 8,
  7,
  0,
  2,
  0,
  0x41,
  0x45,
  3,
  METHOD.stored,
  0,
]);

export interface EncryptedEntry extends EntryReadOptions {
  readonly fd: number;
  readonly dataOffset: number;
  readonly compressedSize: number;
  readonly uncompressedSize: number;
  readonly password: string;
}

/** The cipher of one entry. `crypt` encrypts and decrypts alike, in place; `mac` takes the encrypted bytes. */
export async function createEntryCipher(password: string, salt: Uint8Array) {
  const keys = await promisify(pbkdf2)(password, salt, KEY_ITERATIONS, DERIVED_KEY_BYTES, 'sha1');
  // The counter is little-endian, unlike that of `aes-256-ctr`, so the counter blocks are encrypted here.
  const aes = createCipheriv('aes-256-ecb', keys.subarray(0, ENCRYPTION_KEY_BYTES), null).setAutoPadding(
    false,
  );
  const mac = createHmac('sha1', keys.subarray(ENCRYPTION_KEY_BYTES, 2 * ENCRYPTION_KEY_BYTES));
  const verifier = Buffer.from(keys.subarray(2 * ENCRYPTION_KEY_BYTES));
  keys.fill(0);
  let position = 0;

  function crypt(chunk: Uint8Array): Buffer {
    for (let done = 0; done < chunk.length; ) {
      const skipped = position % BLOCK_BYTES;
      const length = Math.min(chunk.length - done, KEY_STREAM_BYTES - skipped);
      const counters = counterBlocks(Math.floor(position / BLOCK_BYTES) + 1, skipped + length);
      xorInto(chunk.subarray(done, done + length), aes.update(counters).subarray(skipped));
      done += length;
      position += length;
    }
    return Buffer.from(chunk.buffer, chunk.byteOffset, chunk.length);
  }
  return { verifier, mac, crypt };
}

/** Reused by every cipher of this thread. The upper eight bytes of each block stay zero. */
const counterWords = new Uint32Array(KEY_STREAM_BYTES / 4);

/** Relies on a little-endian processor, as all supported ones are. */
function counterBlocks(first: number, bytes: number): Uint32Array {
  const words = Math.ceil(bytes / BLOCK_BYTES) * 4;
  let [low, high] = [first | 0, Math.floor(first / 2 ** 32)];
  for (let at = 0; at < words; at += 4) {
    counterWords[at] = low;
    counterWords[at + 1] = high;
    low = (low + 1) | 0;
    if (low === 0) high++;
  }
  return counterWords.subarray(0, words);
}

/** Works on 32-bit words where both arrays are aligned, which is several times faster. */
function xorInto(target: Uint8Array, key: Uint8Array): void {
  const count = (target.byteOffset | key.byteOffset) % 4 ? 0 : target.length >> 2;
  if (count) {
    const words = new Int32Array(target.buffer, target.byteOffset, count);
    const keyWords = new Int32Array(key.buffer, key.byteOffset, count);
    for (let at = 0; at < count; at++) words[at] = (words[at] as number) ^ (keyWords[at] as number);
  }
  for (let at = count * 4; at < target.length; at++)
    target[at] = (target[at] as number) ^ (key[at] as number);
}

/** Encrypts one stored entry, under a salt of its own. */
export async function createEncryptingEncoder(password: string): Promise<EntryEncoder> {
  const salt = randomBytes(SALT_BYTES);
  const { verifier, mac, crypt } = await createEntryCipher(password, salt);
  return {
    method: METHOD.winZipAes,
    flags: FLAG.encrypted,
    extra: AES_EXTRA,
    versionNeeded: AES_VERSION_NEEDED,
    hasChecksum: false,
    mustShrink: false,
    head: Buffer.concat([salt, verifier]),
    update(chunk) {
      const encrypted = crypt(chunk);
      mac.update(encrypted);
      return encrypted;
    },
    final: () => mac.digest().subarray(0, AUTH_CODE_BYTES),
  };
}

/** Decrypts, authenticates and hashes a stored entry in one pass. Returns nothing of it unless it is authentic. */
export async function decryptWinZipAesStoreEntry(entry: EncryptedEntry): Promise<ZipEntryDigest> {
  assertReadable(entry);
  const { fd, dataOffset, uncompressedSize, signal } = entry;
  throwIfCancelled(signal);
  const head = await readExactly(fd, dataOffset, HEAD_BYTES);
  const { verifier, mac, crypt } = await createEntryCipher(entry.password, head.subarray(0, SALT_BYTES));
  if (!timingSafeEqual(verifier, head.subarray(SALT_BYTES))) {
    throw new QelError('INVALID_PASSWORD', 'Invalid password');
  }
  const digest = createEntryDigest(uncompressedSize, entry);
  for await (const chunk of readRange(fd, dataOffset + HEAD_BYTES, uncompressedSize)) {
    throwIfCancelled(signal);
    mac.update(chunk);
    digest.add(crypt(chunk));
  }
  throwIfCancelled(signal);
  const code = await readExactly(fd, dataOffset + HEAD_BYTES + uncompressedSize, AUTH_CODE_BYTES);
  if (!timingSafeEqual(code, mac.digest().subarray(0, AUTH_CODE_BYTES))) {
    throw new Error('Encrypted ZIP entry authentication failed.');
  }
  if (digest.size() !== uncompressedSize) {
    throw new Error('Encrypted ZIP entry size does not match the central directory.');
  }
  return digest.finish();
}

function assertReadable({
  compressedSize,
  uncompressedSize,
  maxOutputBytes = uncompressedSize,
}: EncryptedEntry): void {
  const encryptedBytes = compressedSize - HEAD_BYTES - AUTH_CODE_BYTES;
  if (encryptedBytes < 0) throw new Error('Encrypted ZIP entry is too small.');
  if (encryptedBytes !== uncompressedSize) {
    throw new Error('Encrypted ZIP entry has an invalid uncompressed size for the STORE profile.');
  }
  if (!(Math.max(maxOutputBytes, 0) >= uncompressedSize)) {
    throw new Error('Encrypted ZIP entry exceeds the supported size limit.');
  }
}

async function readExactly(fd: number, position: number, length: number): Promise<Buffer> {
  const bytes = await buffer(readRange(fd, position, length));
  if (bytes.length < length) throw new Error('Encrypted ZIP entry is truncated.');
  return bytes;
}
