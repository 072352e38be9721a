/**
 * Whoever distributes the application fills these values in before building; no setting, file or environment variable
 * changes them. While they are empty, a check says that updates aren't set up and nothing is sent anywhere.
 */

/** The HTTPS address of the JSON description of releases; `release-service.ts` gives its format. */
export const RELEASES_URL = '';

/** Installers are downloaded only from this domain and its subdomains. */
export const APPROVED_DOWNLOAD_DOMAIN = '';

/** The publisher's identity, as the signer certificate carries it: `1.3.6.1.4.1.311.97.` and four numbers. */
export const PUBLISHER_IDENTITY_OIDS: readonly string[] = Object.freeze([]);

/** Thumbprints of signer certificates that are trusted without such an identity. */
export const PUBLISHER_THUMBPRINTS: readonly string[] = Object.freeze([]);
