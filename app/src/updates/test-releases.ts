/** For tests: a signed installer, and a release server on loopback with a certificate of its own. */
import { createHash, generateKeyPairSync, sign, X509Certificate } from 'node:crypto';
import { once } from 'node:events';
import type { ServerResponse } from 'node:http';
import { createServer, globalAgent } from 'node:https';
import type { AddressInfo } from 'node:net';
import type { TestContext } from 'node:test';
import type { PublisherChecks } from './update-integrity.ts';
import { ARTIFACT_PUBLIC_TRUST_OID, CODE_SIGNING_OID } from './update-signing-policy.ts';

export const INSTALLER = 'an installer';
export const INSTALLER_SHA256 = createHash('sha256').update(INSTALLER).digest('hex');
export const IDENTITY_OID = '1.3.6.1.4.1.311.97.11.22.0.44';
export const SIGNATURE = {
  status: 'Valid',
  statusMessage: '',
  thumbprint: 'A'.repeat(40),
  enhancedKeyUsageOids: [CODE_SIGNING_OID, ARTIFACT_PUBLIC_TRUST_OID, IDENTITY_OID],
};

/** What Windows would say of version 2.0.0 from the trusted publisher. */
export const trustedPublisher = (): PublisherChecks => ({
  signingPolicy: { version: 2, trustedThumbprints: [], trustedArtifactIdentityOids: [IDENTITY_OID] },
  getWindowsSignature: async () => SIGNATURE,
  // Windows versions have four numbers; the verifier is expected to report this one as 2.0.0.
  getWindowsProductVersion: async () => '2.0.0.0',
});

export type Route = (response: ServerResponse) => unknown;

/** Serves `routes`, which a test may change, at `https://localhost`. This process trusts the newest server only. */
export async function openHttpsServer(t: TestContext) {
  const routes: Record<string, Route> = {};
  const requested: string[] = [];
  const credentials = selfSignForLocalhost();
  // httpsGet names no agent, so its requests go through the global one and pick up this
  // certificate.
  globalAgent.options.ca = credentials.cert;
  const server = createServer(credentials, ({ url = '' }, response) => {
    // Recorded before the lookup, so that paths answered with 404 are listed too.
    requested.push(url);
    const route = routes[url];
    if (route) route(response);
    else response.writeHead(404).end();
  });
  // Port 0 lets the system choose a free port, which can be read only once the server is
  // listening.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  // Closing alone would wait for open connections, and some routes never finish their response.
  t.after(() => server.close().closeAllConnections());
  return { routes, requested, origin: `https://localhost:${(server.address() as AddressInfo).port}` };
}

/** Node can't issue certificates, so this encodes the smallest valid one: X.509 version 1 with an Ed25519 key. */
function selfSignForLocalhost(): { cert: string; key: string } {
  const der = (tag: number, ...parts: Buffer[]) => {
    const body = Buffer.concat(parts);
    // DER writes a length below 128 as one byte; 0x81 announces one separate length byte. The
    // signed part below has 132 bytes and so starts 0x30 0x81 0x84. A body over 255 bytes would
    // need a longer form, which this doesn't write.
    return Buffer.from([tag, ...(body.length < 128 ? [] : [0x81]), body.length, ...body]);
  };
  const sequence = (...parts: Buffer[]) => der(0x30, ...parts);
  const oid = (hex: string) => der(0x06, Buffer.from(hex, 'hex'));
  const ed25519 = sequence(oid('2b6570'));
  const commonName = sequence(der(0x31, sequence(oid('550403'), der(0x0c, Buffer.from('localhost')))));
  // The first form has a two-digit year, the second a four-digit one, which dates from 2050 on
  // require.
  const validity = sequence(
    der(0x17, Buffer.from('200101000000Z')),
    der(0x18, Buffer.from('99991231235959Z')),
  );
  const serialNumber = der(0x02, Buffer.of(1));

  const { publicKey, privateKey } = generateKeyPairSync('ed25519');
  const keyInfo = publicKey.export({ type: 'spki', format: 'der' });
  // The order of the fields is fixed by X.509. The name appears twice, as issuer and as subject,
  // because the certificate signs itself. Version 1 has no extensions for alternative names, so
  // the host name is matched against the common name.
  const signed = sequence(serialNumber, ed25519, commonName, validity, commonName, keyInfo);
  // The zero byte says that the bit string has no unused bits. Ed25519 does its own hashing, hence
  // null for the digest algorithm.
  const certificate = sequence(signed, ed25519, der(0x03, Buffer.of(0), sign(null, signed, privateKey)));
  return {
    cert: new X509Certificate(certificate).toString(),
    key: privateKey.export({ type: 'pkcs8', format: 'pem' }).toString(),
  };
}
