import { readFileSync } from 'node:fs';
import { Data, NtExecutable, NtExecutableResource, Resource } from 'resedit';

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

const ENGLISH = { lang: 1033, codepage: 1200 };
/** Drawn from the page's `images/mark.svg`. */
const ICON = new URL('kestrune.ico', import.meta.url);

/** Replaces Node.js's name and icon, which the task manager and the firewall show. The program must be unsigned. */
export function withOwnName(program, { productName, version }) {
  const executable = NtExecutable.from(program);
  const resources = NtExecutableResource.from(executable);
  const icons = Data.IconFile.from(readFileSync(ICON)).icons.map(({ data }) => data);
  for (const { id, lang } of Resource.IconGroupEntry.fromEntries(resources.entries)) {
    Resource.IconGroupEntry.replaceIconsForResource(resources.entries, id, lang, icons);
  }
  const [described] = Resource.VersionInfo.fromEntries(resources.entries);
  described.setFileVersion(version, ENGLISH.lang);
  described.setProductVersion(version, ENGLISH.lang);
  described.setStringValues(ENGLISH, {
    FileDescription: productName,
    ProductName: productName,
    InternalName: productName,
    OriginalFilename: `${productName}.exe`,
    CompanyName: productName,
  });
  described.outputToResourceEntries(resources.entries);
  resources.outputResource(executable);
  return Buffer.from(executable.generate());
}
