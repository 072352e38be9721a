/** SHA-256 (FIPS 180-4) in plain script, because the browser's own digest can't take a file in pieces. */

const BLOCK_BYTES = 64;

const primes: number[] = [];
// Trial division by the primes found so far. The list is empty for 2, so `every` is true and 2
// goes in. The loop ends with the 64th prime, 311.
for (let number = 2; primes.length < 64; number++) {
  if (primes.every((prime) => number % prime)) primes.push(number);
}

/** The first 32 bits of the fraction of a root, in exact arithmetic: browsers may round `Math.cbrt` differently. */
function rootFraction(value: number, degree: bigint): number {
  // Scaling by 2^(32 × degree) scales the root by 2^32, so 32 bits of its fraction become whole
  // bits.
  const scaled = BigInt(value) << (32n * degree);
  let root = 0n;
  // Sets the root's bits from the highest down, keeping each one that doesn't overshoot. The
  // largest root needed, of 19 or 311, is below 8, so starting at 2^36 leaves room.
  for (let bit = 1n << 36n; bit; bit >>= 1n) if ((root | bit) ** degree <= scaled) root |= bit;
  // Drops the whole part of the root and keeps the 32 bits as a signed number, as `Int32Array`
  // holds them.
  return Number(BigInt.asIntN(32, root));
}

const INITIAL_STATE = primes.slice(0, 8).map((prime) => rootFraction(prime, 2n));
const ROUND_CONSTANTS = Int32Array.from(primes, (prime) => rootFraction(prime, 3n));
/**
 * Shared by all instances. `compress` fills it anew for each block and never pauses, so hashes may
 * be fed in turns.
 */
const schedule = new Int32Array(64);

export class IncrementalSha256 {
  private readonly state = Int32Array.from(INITIAL_STATE);
  /** The bytes that don't fill a block yet. */
  private readonly pending = new Uint8Array(BLOCK_BYTES);
  private byteCount = 0;
  private isFinished = false;

  /**
   * Completes the pending block, compresses whole blocks straight from the input and keeps the
   * rest. With 50 bytes pending and 100 arriving, 14 complete the block, 64 are compressed in
   * place and 22 wait.
   */
  update(bytes: Uint8Array): this {
    if (this.isFinished) throw new Error('SHA-256 digest has already been finalized.');
    const filled = this.byteCount % BLOCK_BYTES;
    this.byteCount += bytes.length;
    // With nothing pending the end is 0, so the head is empty and no byte is copied needlessly.
    const head = bytes.subarray(0, filled && BLOCK_BYTES - filled);
    this.pending.set(head, filled);
    if (filled + head.length === BLOCK_BYTES) compress(this.state, this.pending);
    const tailStart = bytes.length - ((bytes.length - head.length) % BLOCK_BYTES);
    compress(this.state, bytes.subarray(head.length, tailStart));
    this.pending.set(bytes.subarray(tailStart));
    return this;
  }

  hex(): string {
    if (!this.isFinished) {
      // Between 9 and 72 bytes, enough for the 0x80 mark and the 8-byte length to end on a block
      // boundary: 55 bytes get 9, 56 get 72.
      const padding = new Uint8Array(8 + BLOCK_BYTES - ((this.byteCount + 8) % BLOCK_BYTES));
      padding[0] = 0x80;
      // The length in bits must be taken before `update` adds the padding to `byteCount`.
      new DataView(padding.buffer).setBigUint64(padding.length - 8, BigInt(this.byteCount) * 8n);
      this.update(padding);
      // Set only now, since `update` refuses to work once it is true.
      this.isFinished = true;
    }
    // `>>> 0` makes the signed word unsigned; otherwise half of them would print with a minus
    // sign.
    return Array.from(this.state, (word) => (word >>> 0).toString(16).padStart(8, '0')).join('');
  }
}

/** Takes whole blocks. Rotations are written out, since this loop decides how long a verification takes. */
function compress(state: Int32Array, blocks: Uint8Array): void {
  // The offset matters because `update` passes subarrays, which share a larger buffer. An empty
  // one skips the loop.
  const view = new DataView(blocks.buffer, blocks.byteOffset, blocks.length);
  const words = schedule;
  const constants = ROUND_CONSTANTS;
  for (let at = 0; at < blocks.length; at += BLOCK_BYTES) {
    for (let i = 0; i < 16; i++) words[i] = view.getInt32(at + i * 4);
    for (let i = 16; i < 64; i++) {
      const x = words[i - 15] as number;
      const y = words[i - 2] as number;
      const s0 = ((x >>> 7) | (x << 25)) ^ ((x >>> 18) | (x << 14)) ^ (x >>> 3);
      const s1 = ((y >>> 17) | (y << 15)) ^ ((y >>> 19) | (y << 13)) ^ (y >>> 10);
      words[i] = ((words[i - 16] as number) + s0 + (words[i - 7] as number) + s1) | 0;
    }
    let a = state[0] as number;
    let b = state[1] as number;
    let c = state[2] as number;
    let d = state[3] as number;
    let e = state[4] as number;
    let f = state[5] as number;
    let g = state[6] as number;
    let h = state[7] as number;
    for (let i = 0; i < 64; i++) {
      const s1 = ((e >>> 6) | (e << 26)) ^ ((e >>> 11) | (e << 21)) ^ ((e >>> 25) | (e << 7));
      const s0 = ((a >>> 2) | (a << 30)) ^ ((a >>> 13) | (a << 19)) ^ ((a >>> 22) | (a << 10));
      // `g ^ (e & (f ^ g))` takes the bit of `f` where `e` has a 1 and that of `g` elsewhere.
      const sum = (h + (constants[i] as number) + (words[i] as number) + (g ^ (e & (f ^ g))) + s1) | 0;
      const majority = (a & b) | (c & (a | b));
      h = g;
      g = f;
      f = e;
      e = (d + sum) | 0;
      d = c;
      c = b;
      b = a;
      a = (sum + s0 + majority) | 0;
    }
    // Storing into an `Int32Array` wraps the sum to 32 bits.
    state[0] = (state[0] as number) + a;
    state[1] = (state[1] as number) + b;
    state[2] = (state[2] as number) + c;
    state[3] = (state[3] as number) + d;
    state[4] = (state[4] as number) + e;
    state[5] = (state[5] as number) + f;
    state[6] = (state[6] as number) + g;
    state[7] = (state[7] as number) + h;
  }
}
