import type { TestContext } from 'node:test';
import type { Role } from '../../app/src/shared/channels/define.ts';
import type { FakeAnswers } from './fake-host.ts';
import { openPageScript } from './open-page-modules.ts';
import type { PageTools } from './tool-modules.ts';

declare global {
  /** Exists in the page that `openPageTools` opens. */
  const tools: PageTools;
}

/** The page without its views' own work, and with what they use of it within reach. */
export async function openPageTools(t: Pick<TestContext, 'after'>, answers: FakeAnswers = {}) {
  const page = await openPageScript(t, 'tool-modules', answers);
  return { page, signInAs: (role: Role) => page.evaluate((as) => tools.signInAs(as), role) };
}
