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

/** The cipher of one entry. `crypt` encrypts and decrypts alike; `mac` takes the encrypted bytes. */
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
    const skipped = position % BLOCK_BYTES;
    const counters = new DataView(
      new ArrayBuffer(Math.ceil((skipped + chunk.length) / BLOCK_BYTES) * BLOCK_BYTES),
    );
    let counter = Math.floor(position / BLOCK_BYTES) + 1;
    for (let at = 0; at < counters.byteLength; at += BLOCK_BYTES, counter++) {
      counters.setUint32(at, counter >>> 0, true);
      counters.setUint32(at + 4, Math.floor(counter / 2 ** 32), true);
    }
    position += chunk.length;
    return xorInto(aes.update(counters).subarray(skipped, skipped + chunk.length), chunk);
  }
  return { verifier, mac, crypt };
}

function xorInto(target: Buffer, other: Uint8Array): Buffer {
  const into = new DataView(target.buffer, target.byteOffset, target.length);
  const from = new DataView(other.buffer, other.byteOffset, other.length);
  let at = 0;
  for (const last = target.length - 4; at <= last; at += 4) {
    into.setInt32(at, into.getInt32(at, true) ^ from.getInt32(at, true), true);
  }
  for (; at < target.length; at++) into.setUint8(at, into.getUint8(at) ^ from.getUint8(at));
  return target;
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
