/** What the page leaves open in a report that it has built, for the host to fill in. */

/** Stands where the marking belongs, which the host takes from the stored cases. */
export const REPORT_CLASSIFICATION_SLOT = '<!--qel-classification-->';
/** The address of a logo image. The host puts the office's own logo in its place. */
export const REPORT_LOGO_ADDRESS = 'assets/qel-logo-full.svg';
