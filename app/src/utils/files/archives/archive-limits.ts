const MIB = 1024 ** 2;
const TIB = 1024 ** 4;

/** The same limits apply to packing and unpacking, so every backup that is written can be restored. */
export const ARCHIVE_LIMITS = {
  /** Also the only limit on the number of entries. */
  directoryBytes: 64 * MIB,
  entryBytes: TIB,
  expandedBytes: 2 * TIB,
  /** Deflate shrinks zeros 1032 to 1: a blank disk image must not count as a ZIP bomb. */
  compressionRatio: 1100,
};
