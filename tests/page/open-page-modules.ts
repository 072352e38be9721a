import { readFileSync, writeFileSync } from 'node:fs';
import { basename } from 'node:path';
import type { TestContext } from 'node:test';
import type { Plugin } from 'esbuild';
import type { Role } from '../../app/src/shared/channels/define.ts';
import { builtFile } from '../../app/src/utils/build-folder.ts';
import { buildProgram } from '../build-program.ts';
import { type FakeAnswers, openPageWith } from './fake-host.ts';
import type { PageModules } from './page-modules.ts';

declare global {
  /** Exists in the page that `openPageModules` opens. */
  const pageModules: PageModules;
}

/** Opens the page with some of its modules exposed as `pageModules`, to call them directly. */
export async function openPageModules(t: Pick<TestContext, 'after'>, answers: FakeAnswers = {}) {
  const { page, notify } = await openHostedScript(t, 'page-modules', answers);
  return { page, notify, signInAs: (role: Role) => page.evaluate((as) => pageModules.signInAs(as), role) };
}

/** The build has assembled the markup that the page's script adds to the document. */
const builtMarkup: Plugin = {
  name: 'built-markup',
  setup({ onLoad }) {
    onLoad({ filter: /\.html$/ }, ({ path }) => ({
      contents: readFileSync(builtFile('renderer', basename(path)), 'utf8'),
      loader: 'text',
    }));
  },
};

/** Opens the page's document with a script from this folder in place of `main.js`. */
export const openPageScript = async (...given: Parameters<typeof openHostedScript>) =>
  (await openHostedScript(...given)).page;

async function openHostedScript(t: Pick<TestContext, 'after'>, script: string, answers: FakeAnswers = {}) {
  // Test bundles run in parallel, so each builds its own copy.
  const name = `${script}.${basename(import.meta.filename, '.js')}`;
  await buildProgram(
    `renderer/${name}`,
    `import './app/renderer/add-views.ts'; import './tests/page/${script}.ts';`,
    {
      platform: 'browser',
      packages: 'bundle',
      plugins: [builtMarkup],
    },
  );
  const document = builtFile('renderer', `${name}.html`);
  const markup = readFileSync(builtFile('renderer', 'index.html'), 'utf8');
  writeFileSync(document, markup.replace('main.js', `${name}.js`));

  return openPageWith(t, answers, document);
}
