/*
 * Draws the small SVG icon that stands for a kind of audit event. `buildEventIcon` looks up one
 * path string by key and puts it into a fixed frame, which sets size, stroke and colour for all
 * icons alike.
 */
import { type Html, html } from '../../shared/reports/html.ts';
import type { AuditVisualKey } from '../../shared/workstream/audit-event-presentation.ts';

/**
 * Starts at the leftmost point and draws two half circles, since SVG leaves out an arc that ends
 * where it began. `circle(12, 12, 9)` goes from 3,12 to 21,12 and back.
 */
export const circle = (x: number, y: number, radius: number) =>
  `M${x - radius} ${y}a${radius} ${radius} 0 1 0 ${2 * radius} 0a${radius} ${radius} 0 1 0 ${-2 * radius} 0`;

/**
 * Shapes can be joined into one string because each begins with an absolute `M`, wherever the last
 * one ended.
 */
const PAGE = 'M5 3h14v18H5z';
const FOLDED_PAGE = 'M14 3H5v18h14V8zM14 3v5h5';
const SHIELD = 'M12 3l8 3v6c0 4.5-3.3 7.7-8 9-4.7-1.3-8-4.5-8-9V6zM8.5 12l2.5 2.5 4.5-5';

/** Outlines on a 24 by 24 grid. */
const ICON_PATHS: Readonly<Record<AuditVisualKey, string>> = {
  evidence: `${FOLDED_PAGE}M12 11.5v6M9 14.5h6`,
  task: `${PAGE}M8.5 12l2.5 2.5 4.5-5`,
  finding: 'M6 21V3M6 4h13l-3 4.5 3 4.5H6',
  comment: 'M3 4h18v13H10l-4 4v-4H3zM8 10.5h.01M12 10.5h.01M16 10.5h.01',
  package: 'M12 3l8 4.5v9L12 21l-8-4.5v-9zM4 7.5l8 4.5 8-4.5M12 12v9',
  manual: 'M4 20l1-4L16.5 4.5l3 3L8 19zM12 20h8',
  map: `M3 6l6-2 6 2 6-2v14l-6 2-6-2-6 2zM9 4v3M9 15v3M15 17v3${circle(13, 11.5, 2.2)}`,
  recon: 'M2 5h20v14H2zM6 5v14M18 5v14M10.5 9.5l4 2.5-4 2.5z',
  note: `${PAGE}M9 8h6M9 12h6M9 16h4`,
  statement: 'M9 21H4V3h9l5 5v1M13 3v5h5M7.5 12h5M7.5 16h2.5M13 21l.7-3 5.8-5.8 2.3 2.3L16 20.3z',
  settings: `${circle(12, 12, 3.5)}M12 3v2.5M12 18.5V21M3 12h2.5M18.5 12H21M5.6 5.6l1.8 1.8M16.6 16.6l1.8 1.8M5.6 18.4l1.8-1.8M16.6 7.4l1.8-1.8`,
  database: 'M4 6a8 3 0 1 0 16 0a8 3 0 1 0-16 0v12a8 3 0 0 0 16 0V6M4 12a8 3 0 0 0 16 0',
  case: 'M3 8h18v12H3zM9 8V4h6v4M3 13.5h18',
  user: `${circle(12, 8, 4)}M4 21a8 6 0 0 1 16 0`,
  security: SHIELD,
  audit: SHIELD,
  general: `${circle(12, 12, 9)}M12 11.5v5M12 7.5h.01`,
};

/** Drawn in the text colour of its parent. */
export function buildEventIcon(visualKey: string): Html {
  // An own-key check keeps inherited names such as "toString" from being found. An unknown key
  // gets the general icon, yet `data-event-visual` still shows the key as given.
  const path = ICON_PATHS[Object.hasOwn(ICON_PATHS, visualKey) ? (visualKey as AuditVisualKey) : 'general'];
  return html`<svg data-event-visual="${visualKey}" width="15" height="15" viewBox="0 0 24 24" aria-hidden="true" fill="none" stroke="currentColor" stroke-width="1.8" stroke-linecap="round" stroke-linejoin="round"><path d="${path}"/></svg>`;
}
