import { keepLook } from '../../page/canvas-surface.ts';

/** The theme's colours, for the canvas, which can't use the style sheet's names. */
export interface Palette {
  readonly text: string;
  readonly quietText: string;
  readonly ground: string;
  /** Behind an edge's label. */
  readonly paper: string;
  readonly line: string;
  /** What the user has selected or drawn. */
  readonly accent: string;
  /** What may only be a match, and what is known in several cases. */
  readonly amber: string;
  readonly font: string;
}

const TOKENS: Readonly<Record<keyof Palette, string>> = {
  text: '--text-1',
  quietText: '--text-2',
  ground: '--surface-0',
  paper: '--surface-3',
  line: '--text-3',
  accent: '--accent-line',
  amber: '--warning-mark',
  font: '--font-ui',
};

export const currentPalette = keepLook((): Palette => {
  const style = getComputedStyle(document.documentElement);
  const values = Object.entries(TOKENS).map(([name, token]) => [name, style.getPropertyValue(token)]);
  return Object.fromEntries(values) as Palette;
});
