/** How many playable copies of a case's videos are kept: those that were used last. */
export const KEPT_COPIES = 40;
