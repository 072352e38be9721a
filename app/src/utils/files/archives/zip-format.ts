/** The records of the ZIP format (PKWARE's APPNOTE): signature and fixed length. All numbers are little-endian. */
export const LOCAL_HEADER = { signature: 0x04034b50, length: 30 };
export const DIRECTORY_RECORD = { signature: 0x02014b50, length: 46 };
export const ZIP64_END_OF_DIRECTORY = { signature: 0x06064b50, length: 56 };
export const ZIP64_LOCATOR = { signature: 0x07064b50, length: 20 };
export const END_OF_DIRECTORY = { signature: 0x06054b50, length: 22 };

/** A field with this value has its real value in a ZIP64 record. */
export const ZIP64_MARKER_16 = 0xffff;
export const ZIP64_MARKER_32 = 0xffffffff;

export const EXTRA_ID = { zip64: 0x0001, winZipAes: 0x9901 };
export const METHOD = { stored: 0, deflated: 8, winZipAes: 99 };
export const FLAG = { encrypted: 0x0001, utf8Name: 0x0800 };
