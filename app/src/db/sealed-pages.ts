/**
 * An encrypted database whose first page is damaged looks like one with another passphrase: SQLite says "not a database"
 * to both. The other pages tell them apart. Each ends with a nonce and a Poly1305 tag, which only the right passphrase
 * reproduces, together with the salt in the first 16 bytes of the file.
 */
import { createCipheriv, pbkdf2Sync } from 'node:crypto';
import { readStart } from './read-start.ts';

const READ_BYTES = 65_536;
const SALT_BYTES = 16;
const NONCE_BYTES = 16;
const TAG_BYTES = 16;
const KEY_ITERATIONS = 64_007;

/**
 * Whether the passphrase fits one of the pages behind the first one. Call it only while this process has the database
 * closed: on Linux, closing any file handle ends SQLite's locks on the file.
 */
export function fitsOtherPages(path: string, passphrase: string): boolean {
  const start = readStart(path, READ_BYTES);
  const pageSize = start.length > SALT_BYTES + 2 ? start.readUInt16BE(SALT_BYTES) : 0;
  if (pageSize < 512) return false;
  const key = pbkdf2Sync(passphrase, start.subarray(0, SALT_BYTES), KEY_ITERATIONS, 32, 'sha256');
  for (let end = 2 * pageSize; end <= start.length; end += pageSize) {
    if (isSealedWith(key, start.subarray(end - pageSize, end), end / pageSize)) return true;
  }
  return false;
}

function isSealedWith(key: Buffer, page: Buffer, pageNumber: number): boolean {
  const sealed = page.subarray(0, -TAG_BYTES);
  const nonce = Buffer.from(sealed.subarray(-NONCE_BYTES));
  // The block counter stands behind the nonce in the file, and before it in the cipher's parameters.
  const counter = Buffer.alloc(4);
  counter.writeUInt32LE((nonce.readUInt32LE(12) ^ pageNumber) >>> 0);
  const start = Buffer.concat([counter, nonce.subarray(0, 12)]);
  const tagKey = createCipheriv('chacha20', key, start).update(Buffer.alloc(32));
  return poly1305(sealed, tagKey) === toNumber(page.subarray(-TAG_BYTES));
}

const PRIME = (1n << 130n) - 5n;
const CLAMP = 0x0ffffffc0ffffffc0ffffffc0fffffffn;

/** RFC 8439. Node offers it only together with a cipher. */
function poly1305(message: Buffer, key: Buffer): bigint {
  const factor = toNumber(key.subarray(0, 16)) & CLAMP;
  let sum = 0n;
  for (let at = 0; at < message.length; at += 16) {
    const block = message.subarray(at, at + 16);
    sum = ((sum + toNumber(block) + (1n << BigInt(8 * block.length))) * factor) % PRIME;
  }
  return BigInt.asUintN(128, sum + toNumber(key.subarray(16)));
}

/** Little-endian. */
const toNumber = (bytes: Buffer): bigint => BigInt(`0x${Buffer.from(bytes).reverse().toString('hex')}`);
