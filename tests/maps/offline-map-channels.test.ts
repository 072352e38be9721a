/*
 * Asks a host to import, switch and cancel offline maps, and compares its answers with the audit
 * log and with the installations left on disk. The first test covers refusals, a successful load
 * and a change that can't be logged; the second interrupts loads that are still running. A file is
 * handed to choose before the import that is to pick it, and an import without one counts as
 * cancelled. Each test opens its own host and closes it at the end, after its own database
 * connection.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { test } from 'node:test';
import { openSqliteDatabase } from '../../app/src/db/sqlite-driver.ts';
import { openOfflineMaps } from '../../app/src/ipc/maps/open-offline-maps.ts';
import { openRestoreHost } from '../backup/restore-host.ts';
import { newFolder } from '../open-app.ts';
import { waitFor } from '../wait-for.ts';
import { emptyMap, TEST_KEYS, writeMapPackage } from './map-package.ts';

const folder = newFolder('packages');
const keys = join(folder, 'keys.json');
writeFileSync(keys, JSON.stringify(TEST_KEYS));
// Set while the module loads, before a host is opened that has to accept packages signed with the
// test key.
process.env.KESTRUNE_MAP_KEYS = keys;

async function openHost() {
  const host = await openRestoreHost(newFolder('home'));
  const root = join(host.dataDir, '../offline-maps');
  // A second connection to the host's database, for reading the log and planting a trigger. The
  // caller closes it.
  const db = openSqliteDatabase(join(host.dataDir, 'qel.sqlite'));
  return {
    ...host,
    db,
    installations: () => readdirSync(root).filter((name) => !name.startsWith('.') && !name.endsWith('.json')),
    /** What the audit log says of the maps, with the details. */
    audit: (): [message: string, meta: Record<string, unknown>][] =>
      (
        db
          .prepare("SELECT message, meta_json FROM logs WHERE message LIKE 'Offline maps%' ORDER BY id")
          .all() as { message: string; meta_json: string }[]
      ).map(({ message, meta_json }) => [message.replace('Offline maps: ', ''), JSON.parse(meta_json)]),
  };
}

/** A package whose load takes long enough to interrupt it. */
const writeLargePackage = () =>
  writeMapPackage(join(folder, 'large.qelmap'), {
    files: {
      ...emptyMap,
      'ranges/town.pmtiles': [
        emptyMap['ranges/town.pmtiles'] as Buffer,
        ...new Array(24).fill(Buffer.alloc(16 * 1024 ** 2)),
      ],
    },
  });

test('every change of the maps is audited, and every refusal with its reason', async () => {
  const { ask, choose, audit, db, close, installations } = await openHost();
  const good = await writeMapPackage(join(folder, 'good.qelmap'));
  // Raises the first byte of the word's first occurrence by one, so test-maps becomes uest-maps.
  // The word can be found because the package stores its files uncompressed, and the key ID stands
  // in plain text beside the encoded manifest.
  const spoil = (name: string, word: string) => {
    const bytes = readFileSync(good);
    bytes.writeUInt8(bytes.readUInt8(bytes.indexOf(word)) + 1, bytes.indexOf(word));
    writeFileSync(join(folder, name), bytes);
    return join(folder, name);
  };
  // A changed key ID fails at the signature, before the package is identified. A changed licence
  // text leaves the signed manifest valid, so the refusal is logged with the package's identity.
  // The key file is no package at all.
  for (const [file, code, reason, isIdentified] of [
    [spoil('foreign.qelmap', 'test-maps'), 'map_publisher_signature', 'publisher_signature', false],
    [spoil('altered.qelmap', 'public domain'), 'map_archive_integrity', 'content_integrity', true],
    [keys, 'map_package_format', 'import_rejected', false],
  ] as const) {
    choose(file);
    const answer = await ask('maps:import');
    assert.deepEqual(
      [answer.ok, answer.code, answer.outcome, answer.reason],
      [false, code, 'rejected', reason],
    );
    const [message, meta] = audit().at(-1) ?? [];
    assert.deepEqual(
      [message, meta?.reason, 'packageIdentity' in (meta ?? {})],
      ['import rejected', reason, isIdentified],
    );
  }
  // No file was chosen for this call, so it counts as cancelled and the log stays at three
  // entries.
  assert.deepEqual(await ask('maps:import'), { ok: false, cancelled: true });
  assert.equal(audit().length, 3);

  choose(good);
  const { configuration, packageIdentity, ...loaded } = await ask('maps:import');
  assert.deepEqual(
    [loaded.ok, loaded.code, loaded.stage, loaded.outcome],
    [true, 'ok', 'complete', 'changed'],
  );
  assert.equal(configuration.enabled, false);
  const { digest } = packageIdentity;
  assert.deepEqual(audit().at(-1), [
    'map loaded',
    {
      enabled: false,
      previousDigest: null,
      digest,
      generation: 1,
      operation: 'import',
      stage: 'complete',
      code: 'ok',
      outcome: 'changed',
      packageIdentity,
    },
  ]);
  assert.equal((await ask('maps:setEnabled', { enabled: 'yes' })).code, 'map_selection_invalid');
  assert.equal(audit().at(-1)?.[0], 'mode change rejected');

  // The trigger blocks only log entries about offline maps, so the setting itself can still
  // change.
  db.exec(`CREATE TRIGGER full BEFORE INSERT ON logs WHEN NEW.message LIKE 'Offline maps%'
    BEGIN SELECT RAISE(ABORT, 'full'); END`);
  const unrecorded = await ask('maps:setEnabled', { enabled: true });
  // The change stands although the answer isn't ok: partial and enabled tell the caller that only
  // the record is missing.
  assert.deepEqual(
    [unrecorded.ok, unrecorded.partial, unrecorded.enabled, unrecorded.outcome, unrecorded.error],
    [
      false,
      true,
      true,
      'changed_audit_failed',
      'The map setting changed. QEL could not record the audit entry.',
    ],
  );
  assert.equal(installations().length, 1);
  db.close();
  await close();
});

test('a load ends when it is cancelled, and when its user leaves', async () => {
  const { ask, choose, audit, db, dataDir, close, installations, signIn } = await openHost();
  // Besides the small archive it holds 24 chunks of 16 MiB, 384 MiB in all.
  const large = await writeLargePackage();
  // Before there is any progress this compares undefined with 0, which gives false, so the wait
  // goes on.
  const isLoading = async () => (await ask('maps:getStatus')).progress?.done > 0;

  choose(large);
  // Not awaited yet, since the load has to be running while the next calls are made. Its answer is
  // checked after the cancelling.
  const cancelled = ask('maps:import');
  await waitFor('the load to begin', isLoading);
  choose(large);
  assert.equal((await ask('maps:import')).code, 'map_busy');
  await assert.rejects(openOfflineMaps(dataDir).setEnabled(false), {
    code: 'QEL_WORKSPACE_MAINTENANCE_ACTIVE', // As another Windows user would see it.
  });
  assert.deepEqual(await ask('maps:cancelImport'), { ok: true });
  assert.deepEqual(await cancelled, { ok: false, cancelled: true });

  choose(large);
  const left = ask('maps:import');
  await waitFor('the load to begin', isLoading);
  await ask('auth:logout');
  assert.deepEqual(await left, { ok: false, cancelled: true });

  assert.deepEqual(installations(), []);
  // The one entry is the refusal of the second import while the first was running. The two
  // interrupted loads leave none.
  assert.deepEqual(
    audit().map(([message]) => message),
    ['import rejected'],
  );
  await signIn();
  choose(await writeMapPackage(join(folder, 'small.qelmap')));
  // A load that succeeds now shows that neither interrupted one still blocks the maps.
  assert.equal((await ask('maps:import')).ready, true);
  db.close();
  await close();
});
