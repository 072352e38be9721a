import { readText } from '../values/read.ts';

/** The first character as it was typed, blanks included. */
export const firstCharacterOf = (value: unknown): string =>
  [...(typeof value === 'string' ? value : readText(value))][0] ?? '';

/** The leading whole number of the value, at least 1. Returns the default for zero or non-numeric input. */
export const wholeNumberOf = (value: unknown, usual: number): number =>
  Math.max(1, Number.parseInt(readText(value), 10) || usual);
