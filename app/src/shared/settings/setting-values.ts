import { readText } from '../values/read.ts';

/** The first character as it was typed, blanks included. */
export const firstCharacterOf = (value: unknown): string =>
  [...(typeof value === 'string' ? value : readText(value))][0] ?? '';

/** The number that the value begins with, at least 1. Zero and what is no number give the usual one. */
export const wholeNumberOf = (value: unknown, usual: number): number =>
  Math.max(1, Number.parseInt(readText(value), 10) || usual);
