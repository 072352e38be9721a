import type { TestContext } from 'node:test';
import type { Role } from '../../app/src/shared/channels/define.ts';
import type { FakeAnswers } from './fake-host.ts';
import { openPageScript } from './open-page-modules.ts';
import type { PageTools } from './tool-modules.ts';

declare global {
  /** Exists in the page that `openPageTools` opens. */
  const tools: PageTools;
}

/** Opens the page's frame without the views' modules, and exposes its helpers as `tools`. */
export async function openPageTools(t: Pick<TestContext, 'after'>, answers: FakeAnswers = {}) {
  const page = await openPageScript(t, 'tool-modules', answers);
  return { page, signInAs: (role: Role) => page.evaluate((as) => tools.signInAs(as), role) };
}
