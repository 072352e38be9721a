/** What a ZIP's directory says of one entry. */
interface ListedEntry {
  readonly name: string;
  /** The offset of its local header. */
  readonly localOff: number;
  readonly compSize: number;
}

export const HIDDEN_ENTRY =
  'ZIP may hold a file that its directory leaves out. Some archive tools would extract it unchecked.';

const LOCAL_HEADER_BYTES = 30;
/** A local header and a name of one byte. The longest data descriptor is shorter, so it never counts. */
const SHORTEST_ENTRY_BYTES = LOCAL_HEADER_BYTES + 1;

/**
 * Whether an entry that the directory leaves out could stand before, between or after the listed ones. Tools that read an
 * archive from its start would extract it. `findData` returns the offset of an entry's data, from its local header.
 */
export async function mayHideEntry<Entry extends ListedEntry>(
  listed: readonly Entry[],
  directoryOffset: number,
  findData: (entry: Entry) => number | Promise<number>,
): Promise<boolean> {
  const entries = [...listed].sort((one, other) => one.localOff - other.localOff);
  const nextAfter = (index: number) => entries[index + 1]?.localOff ?? directoryOffset;
  if (nextAfter(-1) >= SHORTEST_ENTRY_BYTES) return true;
  for (const [index, entry] of entries.entries()) {
    const { name, localOff, compSize } = entry;
    // A name has at least as many bytes as characters. So most local headers needn't be read.
    const earliestData = localOff + LOCAL_HEADER_BYTES + name.length;
    const hasRoom = (data: number) => nextAfter(index) - data - compSize >= SHORTEST_ENTRY_BYTES;
    if (hasRoom(earliestData) && hasRoom(await findData(entry))) return true;
  }
  return false;
}
