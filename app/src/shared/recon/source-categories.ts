import { readText } from '../values/read.ts';

/** The kinds of logs, in the order in which the page offers them. */
export const RECON_SOURCE_CATEGORIES = [
  'access',
  'intrusion',
  'monitoring',
  'motion',
  'pos',
  'notes',
] as const;

export type ReconSourceCategory = (typeof RECON_SOURCE_CATEGORIES)[number];

export const normalizeReconSourceCategory = (value: unknown): ReconSourceCategory => {
  const wanted = readText(value).toLowerCase();
  return RECON_SOURCE_CATEGORIES.find((category) => category === wanted) ?? 'access';
};
