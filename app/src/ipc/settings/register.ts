/*
 * Registers the handlers for updates, settings and the report logo. Updates come first, because
 * the settings handlers take what that registration returns.
 */
import type { IpcHandlerContext } from '../handler-context.ts';
import { registerBrandingHandlers } from './branding-handlers.ts';
import { registerSettingsHandlers } from './settings-handlers.ts';
import { registerUpdateHandlers } from './update-handlers.ts';

export function registerSettingsArea(context: IpcHandlerContext): void {
  // A function is passed instead of a finished service, so the import inside it runs only when it
  // is called.
  const updates = registerUpdateHandlers(context, async () => {
    // Loaded on first need: the start shouldn't wait for the HTTPS client.
    const { createApplicationUpdateService } = await import('../../updates/update-service.ts');
    return createApplicationUpdateService({
      openPath: (path) => context.shell.openPath(path),
      quit: context.quit,
    });
  });
  registerSettingsHandlers(context, updates);
  registerBrandingHandlers(context);
}
