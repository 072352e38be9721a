import { randomUUID } from 'node:crypto';
import { open, truncate } from 'node:fs/promises';
import { join } from 'node:path';
import { QelError } from '../../shared/errors.ts';
import { removeFile } from '../../utils/files/index.ts';

/** FAT32, the usual format of small USB sticks, takes no file of this size. Every other format does. */
const FAT32_LIMIT_BYTES = 2 ** 32;

/** Refuses a large output before it is built, if the folder's drive couldn't take it in the end. */
export async function assertTakesFile(folder: string, sizeBytes: number): Promise<void> {
  if (sizeBytes < FAT32_LIMIT_BYTES) return;
  const probe = join(folder, `.${randomUUID()}.partial`);
  await (await open(probe, 'wx')).close();
  try {
    // Reserves the length without writing, so it is quick.
    await truncate(probe, FAT32_LIMIT_BYTES);
  } catch (cause) {
    throw new QelError(
      'QEL_EXPORT_FILE_TOO_LARGE',
      'This drive takes no files above 4 GB. Save as a folder, or use another drive.',
      { cause },
    );
  } finally {
    await removeFile(probe);
  }
}
