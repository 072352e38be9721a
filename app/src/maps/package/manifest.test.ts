/*
 * Checks that manifestFromEnvelope accepts a soundly signed manifest and refuses altered ones with
 * the expected error code. The helpers derive the variants from one good manifest. Tampering with
 * a finished envelope has to stop at the key or signature checks, whereas a manifest that is
 * altered and then signed gets past them and has to fail on its content.
 */
import assert from 'node:assert/strict';
import { generateKeyPairSync } from 'node:crypto';
import { test } from 'node:test';
import {
  describeFiles,
  describeMap,
  emptyMap,
  signManifest,
  TEST_KEYS,
} from '../../../../tests/maps/map-package.ts';
import { readRecord } from '../../shared/values/read.ts';
import { manifestFromEnvelope } from './manifest.ts';

const files = describeFiles(emptyMap);
const good = describeMap(files);
const without = (...names: string[]) => files.filter(({ name }) => !names.includes(name));
/**
 * The added entry copies the hash of the first file, which is allowed, since checkFiles compares
 * names alone. The change is spread last, so it can replace the name as well.
 */
const withFile = (change: object) => [...files, { ...files[0], name: 'ranges/third.pmtiles', ...change }];
const withDetail = (change: object) => [good.datasets[0], { ...good.datasets[1], ...change }];

/**
 * The default 1.9.5 is below 1.10.0 by number but above it as text, so the case with that minimum
 * catches a comparison of strings.
 */
const check = (envelope: unknown, version = '1.9.5') => manifestFromEnvelope(envelope, TEST_KEYS, version);

test('a signed manifest yields the package, its size and its identity', () => {
  const envelope = signManifest(good);
  const { manifest, total, digest, packageIdentity } = check(envelope);
  assert.deepEqual(manifest, good);
  assert.equal(
    total,
    files.reduce((sum, { size }) => sum + size, 0),
  );
  const { id, version, dataDate, generation } = good;
  assert.deepEqual(packageIdentity, { digest, keyId: envelope.keyId, id, version, dataDate, generation });
});

test('a manifest that no trusted publisher has signed is refused', () => {
  const envelope = signManifest(good);
  const other = generateKeyPairSync('rsa', { modulusLength: 2048 }).publicKey;
  // The RSA key is valid PEM of the wrong type, and the other entry makes createPublicKey throw;
  // both must end in the same code.
  const foreign = { rsa: other.export({ format: 'pem', type: 'spki' }).toString(), broken: 'no key' };
  // The codes follow the order of the checks: without a usable key id and payload, no signature is
  // verified. Plain objects inherit 'toString', so that case tests that a key id must be an own
  // property. The swapped payload was signed itself, but its signature stayed behind.
  const cases: [envelope: unknown, code: string][] = [
    [null, 'map_publisher_signature'],
    [{ ...envelope, keyId: 'unknown' }, 'map_publisher_signature'],
    [{ ...envelope, keyId: 'toString' }, 'map_publisher_signature'],
    [{ ...envelope, payload: 7 }, 'map_publisher_signature'],
    [{ ...envelope, signature: envelope.signature.slice(4) }, 'map_signature_invalid'],
    [{ ...envelope, payload: signManifest({ ...good, name: 'Other' }).payload }, 'map_signature_invalid'],
    [{ ...envelope, keyId: 'rsa' }, 'map_signature_invalid'],
    [{ ...envelope, keyId: 'broken' }, 'map_signature_invalid'],
  ];
  for (const [refused, code] of cases) {
    assert.throws(() => manifestFromEnvelope(refused, { ...TEST_KEYS, ...foreign }, '1.0.0'), { code });
  }
});

test('a signed manifest that breaks a rule is refused, and the refusal names the package', () => {
  // Several values sit right at a limit: six files where seven are needed, one byte over 16 MiB, a
  // west edge equal to the east one.
  const cases: [manifest: unknown, code: string][] = [
    ['{', 'map_manifest_invalid'],
    [[good], 'map_manifest_invalid'],
    [{ ...good, minimumAppVersion: '1.10.0' }, 'map_app_version'],
    [{ ...good, minimumAppVersion: '1.2' }, 'map_app_version'],
    [{ ...good, formatVersion: 2 }, 'map_manifest_invalid'],
    [{ ...good, name: ' ' }, 'map_manifest_invalid'],
    [{ ...good, attribution: 'a\nb' }, 'map_manifest_invalid'],
    [{ ...good, generation: 0 }, 'map_manifest_invalid'],
    [{ ...good, files: files.slice(0, 6) }, 'map_manifest_invalid'],
    [{ ...good, files: withFile({ name: 'ranges/../x.pmtiles' }) }, 'map_inventory_invalid'],
    [{ ...good, files: withFile({ name: files[1]?.name }) }, 'map_inventory_invalid'],
    [{ ...good, files: withFile({ size: 0 }) }, 'map_inventory_invalid'],
    [{ ...good, files: withFile({ name: 'licenses/a.txt', size: 16 * 1024 ** 2 + 1 }) }, 'map_support_size'],
    [{ ...good, files: withFile({ size: 100 * 1024 ** 3 }) }, 'map_package_size'],
    [{ ...good, files: without('sprites/v4/light.png') }, 'map_required_assets'],
    [{ ...good, files: without('licenses/Outlines.txt') }, 'map_required_notices'],
    [{ ...good, datasets: good.datasets.slice(1) }, 'map_coverage_required'],
    [{ ...good, datasets: good.datasets.toReversed() }, 'map_coverage_invalid'],
    [{ ...good, datasets: withDetail({ minZoom: 8 }) }, 'map_coverage_invalid'],
    [{ ...good, datasets: withDetail({ bounds: [7, 46, 7, 47] }) }, 'map_coverage_invalid'],
    [{ ...good, datasets: withDetail({ id: 'absent' }) }, 'map_coverage_invalid'],
  ];
  for (const [refused, code] of cases) {
    assert.throws(
      () => check(signManifest(refused)),
      (error) => {
        // The start of the manifest in the message tells which case failed.
        assert.equal(readRecord(error).code, code, JSON.stringify(refused).slice(0, 200));
        const { digest, keyId } = readRecord(readRecord(error).packageIdentity);
        return /^[0-9a-f]{64}$/.test(String(digest)) && keyId === Object.keys(TEST_KEYS)[0];
      },
    );
  }
  assert.ok(check(signManifest({ ...good, minimumAppVersion: '1.9.5' }), '1.10.0'));
  assert.throws(() => check(signManifest(good), '1.2.3-beta'), { code: 'map_app_version' });
});
