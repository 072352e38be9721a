import assert from 'node:assert/strict';
import { test } from 'node:test';
import { accessByChannel, channels } from './index.ts';
import { closedReconChannels } from './recon.ts';

test('every channel stands in the table once, and no right has been given away', () => {
  assert.equal(Object.keys(channels).length, 222);
  assert.equal(accessByChannel.size, 222 + Object.keys(closedReconChannels).length);

  const counts = new Map<string, number>();
  for (const access of accessByChannel.values()) counts.set(access, (counts.get(access) ?? 0) + 1);
  assert.deepEqual(Object.fromEntries(counts), {
    open: 3,
    viewer: 61,
    officer: 43,
    investigator: 74,
    admin: 25,
    'before sign-in': 4,
    'sign-in': 13,
  });
});

test('members whose arguments are not simply the payload', () => {
  const { toPayload: rename } = channels.evidenceRename;
  const { toPayload: exportFull } = channels.caseExportFull;
  const cases: readonly (readonly [what: string, payload: unknown, expected: unknown])[] = [
    ['the first map workspace', channels.caseGetBundle.toPayload(1), { caseId: 1, mapWorkspaceId: null }],
    ['a map without workspace', channels.caseMapItemsList.toPayload(1), { caseId: 1, workspaceId: null }],
    [
      'options take the place of a key',
      channels.evidenceAdd.toPayload(1, 'Ann', { asEvidence: true, ...{ actor: 'Bob' } }),
      { caseId: 1, actor: 'Bob', asEvidence: true },
    ],
    ['no new location', rename(1, 2, 'a', 'Ann'), { caseId: 1, evidenceId: 2, newName: 'a', actor: 'Ann' }],
    [
      'a location that is cleared',
      rename(1, 2, 'a', 'Ann', { namingLocationCode: '' }),
      { caseId: 1, evidenceId: 2, newName: 'a', actor: 'Ann', namingLocationCode: '' },
    ],
    [
      'a long operation id',
      exportFull(1, 'Ann', undefined, {}, 'x'.repeat(200)),
      { caseId: 1, actor: 'Ann', signoff: {}, options: {}, operationId: 'x'.repeat(160) },
    ],
    [
      'no package password',
      channels.packageVerifyZip.toPayload('a.zip'),
      { zipPath: 'a.zip', password: '', requestId: '' },
    ],
    [
      'a password that nobody asked to remember',
      channels.dbEnableEncryption.toPayload('secret'),
      { passphrase: 'secret', rememberOnDevice: false },
    ],
    [
      'a log without a mapping of its own',
      channels.reconParseSource.toPayload(1, 2),
      { sessionId: 1, sourceId: 2 },
    ],
    ['all system logs', channels.logsListSystem.toPayload(), { opts: {} }],
  ];
  for (const [what, payload, expected] of cases) assert.deepEqual(payload, expected, what);
});
