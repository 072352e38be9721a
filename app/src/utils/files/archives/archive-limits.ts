const MIB = 1024 ** 2;
const TIB = 1024 ** 4;

/** What an archive may hold: the same for one that is written and one that is unpacked, so every backup comes back. */
export const ARCHIVE_LIMITS = {
  /** This alone bounds the number of entries. */
  directoryBytes: 64 * MIB,
  entryBytes: TIB,
  expandedBytes: 2 * TIB,
  /** Zeros shrink to a 1032nd: a blank disk image is no bomb. */
  compressionRatio: 1100,
};
