import assert from 'node:assert/strict';
import fs from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { canRevealLocalPath, rememberRevealablePath } from './revealable-paths.ts';

test('only evidence, exports, packages and recent local outputs may be revealed', (t) => {
  t.mock.timers.enable({ apis: ['Date'] });
  const dataDir = fs.mkdtempSync(join(tmpdir(), 'reveal-'));
  const at = (name: string) => join(dataDir, name);
  for (const name of ['evidence', 'evidence-old', 'exports/a', 'package', 'output']) {
    fs.mkdirSync(at(name), { recursive: true });
  }
  const workspace = {
    dataDir,
    settings: { getConfiguredEvidenceRoot: () => at('evidence') },
    caseDb: { ensureDb: () => ({ isPackagePath: (path: string) => path === at('package') }) },
  };
  const mayReveal = (path: string) => canRevealLocalPath(workspace, path);
  rememberRevealablePath(at('output'));

  const allowed = ['evidence', 'exports/a', 'package', 'output'].map(at);
  const refused = ['', dataDir, at('evidence-old'), at('exports/missing'), `//${at('output')}`];
  assert.deepEqual([...allowed, ...refused].filter(mayReveal), allowed);

  t.mock.timers.tick(24 * 60 * 60_000 + 1);
  assert.equal(mayReveal(at('output')), false, 'after a day');
  rememberRevealablePath(at('output'));
  for (let count = 0; count < 256; count++) rememberRevealablePath(at(`later-${count}`));
  assert.equal(mayReveal(at('output')), false, 'after 256 later outputs');
});
