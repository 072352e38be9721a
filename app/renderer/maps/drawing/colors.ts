import { MAP_ITEM_COLOR } from '../../../src/shared/maps/map-items.ts';

/** What is drawn on a map looks the same in every theme, on every ground and in the picture of a locked map. */
export const INK = '#17233a';
export const PAPER = '#ffffff';
export const PATH = '#0ea5e9';
export const FIELD_OF_VIEW = '#38bdf8';
export const HANDLE = '#60a5fa';
/** Of what is still being drawn or stored. */
export const PREVIEW = '#fca5a5';
export const PATH_PREVIEW = '#7dd3fc';

/** An item may hold a colour of its own, also one that a canvas would ignore. */
export const colorOf = ({ color }: { readonly color: string }): string =>
  /^#[\da-f]{6}$/i.test(color) ? color : MAP_ITEM_COLOR;
