/*
 * Gathers the licence texts of the npm packages that ship into one text file. The lock file tells
 * which packages these are, and their folders supply the texts, or else a kept copy does. Files
 * are read in parallel, but the sections keep the lock file's order.
 */
import { existsSync } from 'node:fs';
import { readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';

const RULE = '='.repeat(78);
/**
 * The whole name must match: `LICENSE.md` and `copying` do, `LICENSE-MIT` doesn't.
 */
const LICENCE_FILE = /^(licen[sc]e|copying|notice)(\.(md|txt))?$/i;

/** The licences of packages that bring no file of their own. */
const KEPT_LICENCES = {
  '@protomaps/basemaps': 'protomaps.txt',
  'murmurhash-js': 'murmurhash-js.txt',
  pmtiles: 'protomaps.txt',
};

/** Writes the licences of every installed package that ships. Fails the build for a package without a licence file. */
export async function writeThirdPartyNotices(root, target) {
  const { packages } = JSON.parse(await readFile(join(root, 'package-lock.json'), 'utf8'));
  // The entry with an empty key is the project itself. An optional package counts only if it is
  // installed, as npm leaves out those for other systems.
  const shipped = Object.entries(packages).filter(
    ([folder, { dev, optional }]) => folder && !dev && (!optional || existsSync(join(root, folder))),
  );
  const notices = shipped.map(async ([folder, { version, license }]) => {
    const name = folder.split('node_modules/').at(-1);
    const own = (await readdir(join(root, folder))).filter((file) => LICENCE_FILE.test(file));
    const files = own.map((file) => join(folder, file));
    if (!files.length && KEPT_LICENCES[name]) files.push(join('scripts/licences', KEPT_LICENCES[name]));
    if (!files.length) throw new Error(`The package ${name} has no licence file.`);
    const texts = await Promise.all(files.map((file) => readFile(join(root, file), 'utf8')));
    return [`${RULE}\n${name} ${version}, ${license}\n${RULE}`, ...texts.map((text) => text.trim())];
  });
  const opening =
    'Kestrune - Third-Party Notices\n\nKestrune includes the following software, each under its own licence.';
  await writeFile(target, `${[opening, ...(await Promise.all(notices)).flat()].join('\n\n')}\n`);
}
