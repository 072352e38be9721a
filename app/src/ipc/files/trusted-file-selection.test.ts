/*
 * Follows a file chosen in a dialog from its registration to its single use. The selections are
 * module state, so the steps build on each other: the refused attempts must leave the selection in
 * place for the one that succeeds.
 */
import assert from 'node:assert/strict';
import { mkdtempSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { test } from 'node:test';
import { noFileLinks } from '../../../../tests/lacking.ts';
import { type PickedPath, vouchNotNamedByPage } from '../../utils/files/index.ts';
import { consumeTrustedFileSelection, registerTrustedFileSelection } from './trusted-file-selection.ts';

test('a chosen file may be named once, for its purpose, and for a quarter of an hour', (t) => {
  t.mock.timers.enable({ apis: ['Date'] });
  const folder = mkdtempSync(join(tmpdir(), 'chosen-'));
  const [chosen, other, link] = ['a.zip', 'b.zip', 'link.zip'].map((name) =>
    vouchNotNamedByPage(join(folder, name)),
  ) as [PickedPath, PickedPath, PickedPath];
  writeFileSync(chosen, '');
  if (!noFileLinks) symlinkSync(chosen, link);
  const isTrusted = (paths: string[], purpose: 'db_restore' | 'evidence_import' = 'db_restore') =>
    consumeTrustedFileSelection(paths, purpose).ok;

  // Registered through the link but consumed by its target: both resolve to the same real path and
  // thus the same key.
  registerTrustedFileSelection([noFileLinks ? chosen : link], 'db_restore');
  assert.equal(isTrusted([chosen], 'evidence_import'), false);
  // One file that wasn't picked refuses the whole list, and `chosen` is not used up by it.
  assert.equal(isTrusted([chosen, other]), false);
  assert.equal(isTrusted([chosen]), true);
  assert.equal(isTrusted([chosen]), false);

  registerTrustedFileSelection([chosen], 'db_restore');
  // A selection ends at exactly 15 minutes, not just after.
  t.mock.timers.tick(15 * 60_000);
  assert.equal(isTrusted([chosen]), false);
});
