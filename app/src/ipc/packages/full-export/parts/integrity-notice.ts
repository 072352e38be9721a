/*
 * Gathers the check results of the captured originals and of the report, together with the
 * acknowledgment and the old thumbnails, into one JSON file. It reads what the other parts have
 * left behind, so results added after it has run would be absent from the notice.
 */
import { exportCapacityError, MAX_MANIFEST_BYTES } from '../../../../shared/outputs/export-capacity.ts';
import { INTEGRITY_NOTICE_PATH, INTEGRITY_NOTICE_PURPOSE } from '../../../../shared/packages/manifest.ts';
import type { PackagePart } from '../export-state.ts';

/** Tells the recipient what the check of each original found, and what was exported without a baseline. */
export const integrityNotice: PackagePart = {
  async add({ originals, acknowledgment, legacyThumbnails, payload, contents }) {
    const notice = {
      version: 1,
      purpose: INTEGRITY_NOTICE_PURPOSE,
      acknowledgment,
      originals: originals.captures.results,
      reportChecks: contents.reportChecks,
      legacyDerivatives: legacyThumbnails.map(({ artifactId, displayName, classification }) => ({
        artifactId,
        displayName,
        classification,
      })),
    };
    const bytes = Buffer.from(JSON.stringify(notice, null, 2));
    // The limit is tested on encoded bytes, not characters, so an 'é' counts as two. It is tested
    // before writing, so a notice that is too large leaves no file or entry.
    if (bytes.length > MAX_MANIFEST_BYTES) throw exportCapacityError();
    const entry = await payload.write(INTEGRITY_NOTICE_PATH, bytes, 'Integrity notice');
    contents.auxiliaryEntries.push({ type: 'integrity_notice', ...entry });
  },
};
