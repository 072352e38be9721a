/*
 * Decides whether an installer's signature comes from a publisher that the policy accepts. There
 * are two ways to pass: the certificate's thumbprint is listed, or its key usages contain a listed
 * identity together with two general code signing usages. The policy itself is judged first, then
 * the signature's status, then the publisher, and each failure throws.
 */
import { normalizeThumbprint, type PublisherSignature } from '../security/windows-authenticode.ts';
import { PUBLISHER_IDENTITY_OIDS, PUBLISHER_THUMBPRINTS } from './distribution.ts';
import { updateRefused } from './refusal.ts';

export interface SigningPolicy {
  readonly version: number;
  readonly trustedThumbprints: readonly string[];
  readonly trustedArtifactIdentityOids: readonly string[];
}

export interface TrustedPublisher {
  readonly thumbprint: string;
  /** Null when only the thumbprint is trusted. */
  readonly artifactIdentityOid: string | null;
  readonly subject: string | null;
  readonly issuer: string | null;
}

export const UPDATE_SIGNING_POLICY: SigningPolicy = Object.freeze({
  version: 2,
  trustedThumbprints: PUBLISHER_THUMBPRINTS,
  trustedArtifactIdentityOids: PUBLISHER_IDENTITY_OIDS,
});

export const CODE_SIGNING_OID = '1.3.6.1.5.5.7.3.3';
/** Every customer of Microsoft's signing service has this usage, so it identifies no publisher. */
export const ARTIFACT_PUBLIC_TRUST_OID = '1.3.6.1.4.1.311.97.1.0';
/**
 * Demands exactly four more numbers after the prefix. `ARTIFACT_PUBLIC_TRUST_OID` has only two
 * there, so listing it as an identity has no effect.
 */
const IDENTITY_OID = /^1\.3\.6\.1\.4\.1\.311\.97(?:\.(?:0|[1-9]\d*)){4}$/;
const THUMBPRINT_LENGTH = 40;

export function validateWindowsPublisherSignature(
  signature: PublisherSignature,
  policy: SigningPolicy,
): TrustedPublisher {
  // Malformed entries are dropped, so a policy that holds nothing else counts as not configured.
  const thumbprints = policy.trustedThumbprints
    .map(normalizeThumbprint)
    .filter(({ length }) => length === THUMBPRINT_LENGTH);
  const identities = policy.trustedArtifactIdentityOids.filter((oid) => IDENTITY_OID.test(oid));
  if (!thumbprints.length && !identities.length) {
    throw updateRefused(
      'The QEL update publisher trust policy is not configured. Install this update manually after publisher verification.',
    );
  }
  if (signature.status.trim().toLowerCase() !== 'valid') {
    throw updateRefused('Downloaded installer does not have a valid Authenticode signature.');
  }

  const thumbprint = normalizeThumbprint(signature.thumbprint);
  const usages = signature.enhancedKeyUsageOids ?? [];
  const isPublicCodeSigner = usages.includes(CODE_SIGNING_OID) && usages.includes(ARTIFACT_PUBLIC_TRUST_OID);
  // `find` may give undefined and the condition false; both become null.
  const artifactIdentityOid = (isPublicCodeSigner && identities.find((oid) => usages.includes(oid))) || null;
  // A full thumbprint is required even when the identity matches, because the launch step compares
  // it with the recorded one.
  if (thumbprint.length !== THUMBPRINT_LENGTH || !(artifactIdentityOid || thumbprints.includes(thumbprint))) {
    throw updateRefused('Downloaded installer publisher is not trusted by this QEL release.');
  }
  return {
    thumbprint,
    artifactIdentityOid,
    subject: signature.subject || null,
    issuer: signature.issuer || null,
  };
}
