/*
 * Reports, replaces and removes the custom logo of PDF reports. An upload goes from the picked
 * file through a trial drawing and a session check to the store, so a file that fails one of these
 * is never saved. Failed uploads and removals are answered with a message and a code instead of
 * being thrown. Both changes are audited once they have happened.
 */
import { statSync } from 'node:fs';
import { join } from 'node:path';
import { settingsChannels } from '../../shared/channels/settings.ts';
import { codeOf, messageOf } from '../../shared/errors.ts';
import type { BrandingState } from '../../shared/settings/branding.ts';
import { readText } from '../../shared/values/read.ts';
import {
  getBrandingDiagnostics,
  getBrandingDir,
  readChosenLogo,
  removeBrandingLogo,
  saveBrandingLogo,
} from '../../utils/branding/branding-store.ts';
import type { Call } from '../access/call.ts';
import { consumeTrustedFileSelection } from '../files/trusted-file-selection.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { assertLogoDraws } from '../maps/decode-image.ts';
import { resolvePdfBrandingLogo } from '../reports/export-logo.ts';
import { writeSettingsAudit } from './settings-audit.ts';

/** The custom logo of PDF reports. */
export function registerBrandingHandlers({
  attach,
  caseDb,
  dataDir,
  shell,
}: Pick<IpcHandlerContext, 'attach' | 'caseDb' | 'dataDir' | 'shell'>): void {
  const options = { dataDir };

  attach(settingsChannels, {
    'branding:get': getBrandingState,

    'branding:upload': async ({ filePath }, call) => {
      try {
        return { ...(await upload(readText(filePath), call)), uploaded: true };
      } catch (error) {
        return { ...refusalOf(error, 'Could not update PDF report logo.'), uploaded: false };
      }
    },

    'branding:remove': (_payload, call) => {
      try {
        removeBrandingLogo(options);
        audit(call, 'Custom report branding removed');
        return { ...getBrandingState(), removed: true };
      } catch (error) {
        return { ...refusalOf(error, 'Could not remove custom logo.'), removed: false };
      }
    },
  });

  function getBrandingState(): BrandingState {
    // The same resolver that picks the logo for reports supplies the state, so the settings show
    // what a report would use.
    const { dataUri, ...logo } = resolvePdfBrandingLogo(options);
    return { ok: true, ...logo, logoDataUri: dataUri, diagnostics: getBrandingDiagnostics(options) };
  }

  async function upload(filePath: string, call: Call): Promise<BrandingState> {
    // The path comes with the request, so it counts only if it was chosen in the file picker for
    // this very purpose.
    const trusted = consumeTrustedFileSelection([filePath], 'branding_logo');
    if (!trusted.ok) throw new Error('Choose the logo through the QEL file picker before uploading.');
    const logo = readChosenLogo(trusted.filePaths[0]);
    await assertLogoDraws(shell, logo);
    call.assertCurrent(); // The session may have ended meanwhile.
    // No await stands between the session check and this write, so the session can't end in
    // between.
    const { mimeType, storedFilename } = saveBrandingLogo(logo, options);
    const state = getBrandingState();
    // The state is read back after saving, because a stored file alone doesn't prove that reports
    // will use it.
    if (!state.custom) throw new Error(state.reason ?? 'The selected logo was saved but is not active.');
    const { size } = statSync(join(getBrandingDir(options), storedFilename));
    audit(call, 'Custom report branding uploaded', { mimeType, size });
    return state;
  }

  function audit({ session, actor }: Call, message: string, meta?: object): void {
    const entry = { category: 'Settings', actor: session?.username || actor, message, meta } as const;
    // `ensureDb` is passed on uncalled. If opening the database fails, writeSettingsAudit catches
    // that too, and the finished change isn't reported as failed.
    writeSettingsAudit(caseDb.ensureDb, entry);
  }
}

/**
 * An error with an empty message gets the fallback text, and one without a code gets null.
 */
const refusalOf = (error: unknown, fallback: string) =>
  ({ ok: false, error: messageOf(error) || fallback, code: codeOf(error) || null }) as const;
