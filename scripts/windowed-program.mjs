/** Positions in a 64-bit Windows program, from the start of its optional header. */
const SUBSYSTEM = 68;
const SIGNATURE_ENTRY = 144;
const WINDOWED = 2;

/**
 * Returns Windows' Node.js as a program without a console window. Its signature no longer fits, so it is removed; a
 * distributor signs the result.
 */
export function toWindowedProgram(program) {
  const header = program.readUInt32LE(0x3c);
  const isProgram = program.toString('latin1', header, header + 4) === 'PE\0\0';
  const options = header + 24;
  if (!isProgram || program.readUInt16LE(options) !== 0x20b)
    throw new Error('This is no 64-bit Windows program.');
  const signatureStart = program.readUInt32LE(options + SIGNATURE_ENTRY);
  const windowed = Buffer.from(signatureStart ? program.subarray(0, signatureStart) : program);
  windowed.writeUInt16LE(WINDOWED, options + SUBSYSTEM);
  windowed.fill(0, options + SIGNATURE_ENTRY, options + SIGNATURE_ENTRY + 8);
  return windowed;
}
