/*
 * Runs a folder check from picking to verdict against a made-up folder handle that refuses one
 * path. `folderAt` feeds `collectDirectoryFiles`, whose listing goes to `verifyFolder`, and each
 * case compares the sentence the user would read.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { CLIP, MANIFEST, samplePackage } from '../../tests/packages/sample-package.ts';
import { collectDirectoryFiles, type FolderHandle } from './list-folder.ts';
import { judgeResults } from './verdict.ts';
import { verifyFolder } from './verify-package.ts';

/** The sample package as the folder picker presents it. The browser refuses to open the path `refused`. */
function folderAt(path: string, refused: string): FolderHandle {
  const below = samplePackage().filter(({ name }) => name.startsWith(path));
  return {
    kind: 'directory',
    name: path.slice(0, -1) || 'Export',
    async *values() {
      if (path === refused) throw new Error('refused');
      // The next path segment of each file below, once each. If path and segment together name a
      // file, that file is yielded; otherwise it is a folder, built by the same function with a
      // slash at its end.
      for (const name of new Set(below.map((file) => file.name.slice(path.length).split('/')[0] ?? ''))) {
        const file = below.find((one) => one.name === path + name);
        // A refused file is still listed and fails only when it is opened, unlike a refused
        // folder, which fails while being listed.
        const getFile = async () =>
          file?.name === refused
            ? Promise.reject(new Error('refused'))
            : new File([String(file?.data)], name);
        yield file ? { kind: 'file', name, getFile } : folderAt(`${path}${name}/`, refused);
      }
    },
  };
}

// "nothing" matches no path, so that case refuses nothing, while the empty string is the path of
// the picked folder itself.
for (const [refused, expected] of [
  ['nothing', /^All 6 files verified intact$/],
  [CLIP, /^NOT VERIFIED: 1 file could not be read$/],
  ['Files/', /^NOT VERIFIED: 4 files could not be read, 1 folder could not be opened$/],
  [MANIFEST, /^Could not read Manifest\/manifest.json from the selected folder\. Its full path/],
  ['', /^The browser could not list the files in the selected folder\./],
] as const) {
  test(`a picked folder in which the browser refuses "${refused}"`, async () => {
    const showProgress = async () => {};
    // A verdict and an error both end up as text, so one pattern serves for either.
    const said = await collectDirectoryFiles(folderAt('', refused), showProgress)
      .then((listing) => verifyFolder(listing, showProgress))
      .then(
        ({ results }) => judgeResults(results).label,
        (error) => error.message,
      );
    assert.match(said, expected);
  });
}
