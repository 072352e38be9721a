import { chmodSync } from 'node:fs';
import { messageOf } from '../../shared/errors.ts';
import { logFor } from '../rolling-log.ts';

/**
 * On Windows, makes an original read-only: "Open Folder" puts it under the user's mouse, and a program that a double
 * click opens would save over it. It can be renamed, linked and removed as before, but not replaced by a rename.
 */
export function protectOriginal(path: string, platform: NodeJS.Platform = process.platform): void {
  if (platform !== 'win32') return;
  try {
    chmodSync(path, 0o444);
  } catch (error) {
    // Some network drives refuse it, which is no reason to refuse the evidence.
    logFor('files').warn('An original could not be made read-only.', { error: messageOf(error) });
  }
}
