/*
 * Compares names that one part of the app uses with what another part answers: channels with the
 * registered handlers, and names in the markup and in the declared page operations with the
 * running page. The renderer's sources are joined once into one text, from which regular
 * expressions pick the names. The first two tests need no browser; the last one opens the page and
 * loads its views before it asks. Each check gathers the names left over and expects none, so a
 * failure lists them.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { VIEWS } from '../../app/renderer/page/view-table.ts';
import { registerIpcHandlers } from '../../app/src/ipc/handlers.ts';
import { openOfflineMaps } from '../../app/src/ipc/maps/open-offline-maps.ts';
import { openMaps } from '../../app/src/maps/open-maps.ts';
import { accessByChannel } from '../../app/src/shared/channels/index.ts';
import type { Shell } from '../../app/src/shell/shell.ts';
import { newFolder } from '../open-app.ts';
import { openPageModules } from './open-page-modules.ts';

const RENDERER = 'app/renderer';
/**
 * The lookbehind leaves out names such as x.test.ts. Joining with a line break keeps each file's
 * first line at a line start, which the pattern for operations relies on.
 */
const sources = readdirSync(RENDERER, { recursive: true, encoding: 'utf8' })
  .filter((file) => /(?<!\.test)\.(ts|html)$/.test(file))
  .map((file) => readFileSync(join(RENDERER, file), 'utf8'))
  .join('\n');

/** Matches an attribute in a fragment (`name="value"`) and in code (`'name': 'value'`). */
const attributes = (names: string) =>
  [...sources.matchAll(new RegExp(`(${names})(?:="|': ')([\\w:-]+)["']`, 'g'))].map(
    ([, attribute = '', value = '']) => ({ attribute, value }),
  );

test('every channel has a handler', () => {
  const handled = new Set<string>();
  // The stub keeps the channel's name and drops the handler, so no handler runs here.
  const shell = { channels: { handle: (channel: string) => void handled.add(channel) } } as unknown as Shell;
  const folders = { dataDir: newFolder('data'), localStateDir: newFolder('local') };
  const maps = openMaps(shell, undefined, openOfflineMaps(folders.dataDir));
  registerIpcHandlers({ shell, ...folders, maps, quit: assert.fail }).closeAuthDb();
  assert.deepEqual(
    [...accessByChannel.keys()].filter((channel) => !handled.has(channel)),
    [],
  );
});

test('every channel that gates a control exists', () => {
  const unknown = attributes('data-qel-channel').filter(({ value }) => !accessByChannel.has(value));
  assert.deepEqual(unknown, []);
});

test('the page answers', async (t) => {
  const { page } = await openPageModules(t);
  await page.evaluate(() => pageModules.loadAllViews().then(() => {}));

  await t.test('every name in its markup', async () => {
    // These buttons come from the table of views, and one without an action is looked up by its
    // id.
    const topbar = Object.values(VIEWS)
      .flatMap(({ buttons }) => buttons)
      .map(({ action, id }) => ({ attribute: 'data-qel-action', value: action ?? id ?? '' }));
    const names = attributes(
      'data-bridge-action|data-qel-(?:action|mousedown|keydown|blur|change|input|beforeinput)',
    );
    const unanswered = await page.evaluate(
      (all) => all.filter(({ attribute, value }) => !pageModules.isAnswered(attribute as never, value)),
      [...names, ...topbar],
    );
    assert.deepEqual(unanswered, []);
  });

  await t.test('every declared operation', async () => {
    // The match depends on indentation: two spaces before the interface and its closing brace,
    // four before a member. Declarations in several files are gathered together.
    const declared = [...sources.matchAll(/^ {2}interface PageOperations \{$(.*?)^ {2}\}$/gms)].flatMap(
      ([, members = '']) => members.match(/(?<=^ {4}(?:readonly )?)\w+(?=[(<:])/gm) ?? [],
    );
    // Without one known name, a pattern that matched nothing would pass the check below with an
    // empty list.
    assert.ok(declared.includes('setActiveCase'));
    const unprovided = await page.evaluate(
      (all) => all.filter((name) => !pageModules.isProvided(name as never)),
      declared,
    );
    assert.deepEqual(unprovided, []);
  });
});
