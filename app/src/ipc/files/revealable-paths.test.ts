/*
 * Sets up a temporary workspace with a mocked clock and puts one list of paths that must be
 * revealable and one that must not through `canRevealLocalPath`. The workspace is a stub: its
 * evidence root is a fixed folder, and its database knows one package and three recorded
 * originals. The last steps age and crowd out the remembered output, which lives in module state
 * shared by every call.
 */
import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { noFolderLinks } from '../../../../tests/lacking.ts';
import { ensureManagedDirectory } from '../../utils/storage/managed-storage.ts';
import { canRevealLocalPath, rememberRevealablePath } from './revealable-paths.ts';

test('only evidence, exports, packages and recent local outputs may be revealed', (t) => {
  t.mock.timers.enable({ apis: ['Date'] });
  const dataDir = fs.mkdtempSync(join(tmpdir(), 'reveal-'));
  const at = (name: string) => join(dataDir, name);
  for (const name of ['evidence', 'evidence-old', 'exports/a', 'package', 'output']) {
    fs.mkdirSync(at(name), { recursive: true });
  }
  for (const name of ['unit-3/former', 'statements/case-1', '.qel-reset-1-0-statements/case-1']) {
    ensureManagedDirectory(at(name));
  }
  const elsewhere = ensureManagedDirectory(fs.mkdtempSync(join(tmpdir(), 'elsewhere-')));
  if (!noFolderLinks) fs.symlinkSync(elsewhere, at('link'), 'junction');
  const workspace = {
    dataDir,
    settings: { getConfiguredEvidenceRoot: () => at('evidence') },
    caseDb: {
      ensureDb: () => ({
        isPackagePath: (path: string) => path === at('package'),
        isEvidencePathRecorded: (path: string) => recorded.includes(path),
      }),
    },
  };
  // The stub reads this list only when a check runs, so it can be declared after it.
  // `removed-root` was never created, so its record lets it pass; `evidence-old` still exists and
  // `gone.jpg` lies outside the data folder, so their records don't help.
  const recorded = [at('removed-root/C-1/a.jpg'), at('evidence-old'), join(elsewhere, 'gone.jpg')];
  const mayReveal = (path: string) => canRevealLocalPath(workspace, path);
  rememberRevealablePath(at('output'));

  const allowed = [
    ...['evidence', 'exports/a', 'package', 'output', 'exports/missing'].map(at),
    ...['unit-3/former/C-1/a.jpg', 'removed-root/C-1/a.jpg'].map(at),
  ];
  // With `//` in front, `resolve` may fold the path back to the plain one, so the form as given
  // has to be refused as well.
  const refused = [
    ...['', dataDir, elsewhere, join(elsewhere, 'gone.jpg'), `//${at('output')}`, `//${at('unit-3/former')}`],
    ...['evidence-old', 'missing', 'unit-3', 'statements/case-1', 'link/a.jpg'].map(at),
    at('.qel-reset-1-0-statements/case-1/a.pdf'),
  ];
  // `filter` keeps the order, so one comparison proves that each allowed path passes and each
  // refused one is dropped.
  assert.deepEqual([...allowed, ...refused].filter(mayReveal), allowed);

  // An entry aged exactly 24 hours is still kept, hence the extra millisecond.
  t.mock.timers.tick(24 * 60 * 60_000 + 1);
  assert.equal(mayReveal(at('output')), false, 'after a day');
  rememberRevealablePath(at('output'));
  // With the output that makes 257 entries, one over the limit, and the oldest goes first.
  for (let count = 0; count < 256; count++) rememberRevealablePath(at(`later-${count}`));
  assert.equal(mayReveal(at('output')), false, 'after 256 later outputs');
});
