/*
 * Answers two requests of the page: to show a path in the file manager and to open a document that
 * ships with the build. A path goes through `canRevealLocalPath` first, while a document is named
 * only by an id that is looked up in a fixed table. Both run inside `failureAsRefusal`, so an
 * error from the shell reaches the page as an ordinary refusal.
 */
import { existsSync } from 'node:fs';
import type { Outcome } from '../../shared/channels/outcome.ts';
import { outputChannels } from '../../shared/channels/outputs.ts';
import { settingsChannels } from '../../shared/channels/settings.ts';
import { messageOf } from '../../shared/errors.ts';
import { readText } from '../../shared/values/read.ts';
import { builtFile } from '../../utils/build-folder.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { canRevealLocalPath, normalizeRevealablePath } from './revealable-paths.ts';

/**
 * Keys are lower case, as the lookup lowers the id. A `Map` has no inherited keys, so an id such
 * as `constructor` finds nothing.
 */
const DOCUMENTS: ReadonlyMap<string, string> = new Map([
  ['eula', 'legal/QEL_EULA.txt'],
  ['tos', 'legal/QEL_Terms_of_Service.txt'],
  ['privacy', 'legal/QEL_Privacy_Policy.txt'],
  ['support', 'legal/QEL_Support_and_Updates_Policy.txt'],
  ['third-party', 'legal/QEL_Third_Party_Notices.txt'],
  ['forgotten-passphrase', 'help/QEL_Forgotten_Passphrase.txt'],
]);

/**
 * The id only selects an entry and never becomes part of the path, so `../../main.js` gives
 * undefined.
 */
function resolveBundledDocumentPath(docId: string): string | undefined {
  const name = DOCUMENTS.get(docId.toLowerCase());
  return name && builtFile('assets', name);
}

/** Hands files to the system's file manager and viewers; the page can't name just any path. */
export function registerShellDocumentHandlers(
  context: Pick<IpcHandlerContext, 'attach' | 'shell' | 'dataDir' | 'settings' | 'caseDb'>,
): void {
  const { attach, shell } = context;

  attach(outputChannels, {
    'exports:reveal': ({ filePath }) =>
      failureAsRefusal(async () => {
        const path = readText(filePath);
        if (!path) return { ok: true };
        // The check gets the path before it is resolved, because resolving can hide that it named
        // a foreign share.
        if (!canRevealLocalPath(context, path)) {
          const error = 'Reveal is only available for QEL-managed evidence and recent export destinations.';
          return { ok: false, error };
        }
        // Normalized just as in the check, so the path shown is the one that was approved.
        await shell.revealPath(normalizeRevealablePath(path));
        return { ok: true };
      }),
  });

  attach(settingsChannels, {
    'legal:openDocument': ({ docId }) =>
      failureAsRefusal<{ readonly filePath: string }>(async () => {
        const filePath = resolveBundledDocumentPath(readText(docId));
        // An unknown id and a document missing from the build get the same answer.
        if (!filePath || !existsSync(filePath)) {
          return { ok: false, error: 'The selected legal document is not available in this build.' };
        }
        await shell.openPath(filePath);
        return { ok: true, filePath };
      }),
  });
}

/**
 * `work` has to be async: then an error thrown before its first `await` is also a rejection that
 * is caught here.
 */
const failureAsRefusal = <Success>(work: () => Promise<Outcome<Success>>): Promise<Outcome<Success>> =>
  work().catch((error) => ({ ok: false, error: messageOf(error) }));
