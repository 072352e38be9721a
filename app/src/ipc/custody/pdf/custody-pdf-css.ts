/**
 * Styles the chain-of-custody document on top of the shared export styles, whose --exp- variables
 * it uses. The item facts sit in a grid of two label and value pairs per row; a wide label
 * restarts at the first column and its value spans the other three. Event cards and gap lines
 * don't split across pages, and the gap warning stays with the line after it. The selectors that
 * start with .event and name a second class need both parts: with one class alone, the size set by
 * .event p would win.
 */
export const CUSTODY_PDF_CSS = `
body { padding-right: 1px; }
.export-header { margin-bottom: 10pt; padding-bottom: 0; border-bottom: 0; }
.item-facts { grid-template-columns: 32mm minmax(0, 1fr) 22mm minmax(0, 1fr); padding: 9pt 10pt; border-radius: 4pt; background: var(--exp-surface-soft); }
.item-facts .wide-label { grid-column: 1; }
.item-facts .wide { grid-column: 2 / -1; }
.item-photo { display: block; max-width: 220px; max-height: 200px; border: 0.75pt solid var(--exp-border-strong); border-radius: 3pt; }
.check { grid-template-columns: 50mm minmax(0, 1fr); row-gap: 1.5pt; }
.check-match { margin: 2pt 0 7pt; color: #166534; font-weight: 500; }

.chain { padding: 6pt 10pt; border: 0.75pt solid; border-radius: 4pt; font-weight: 500; break-inside: avoid; }
.chain--unassessed { border-color: var(--exp-border-strong); background: var(--exp-surface-soft); color: var(--exp-ink-soft); }
.chain--whole { border-color: #86efac; background: #f0fdf4; color: #166534; }
.chain--gaps { border-color: #fcd34d; background: #fffbeb; color: #92400e; break-after: avoid; }
.gap { margin-top: 4pt; padding-left: 8pt; border-left: 2.5pt solid #ea580c; break-inside: avoid; }

.no-events { color: var(--exp-ink-muted); font-style: italic; }
.event { margin-bottom: 5pt; break-inside: avoid; }
.event-head { display: flex; flex-wrap: wrap; align-items: baseline; gap: 0 8pt; font-size: 9pt; font-weight: 400; }
.event-head time { color: var(--exp-ink-soft); }
.event-head b { font-size: 10pt; }
.event p { margin-top: 3pt; font-size: 8.5pt; white-space: pre-line; }
.event-fact { display: inline-block; vertical-align: top; }
.event .event-check { color: var(--exp-ink-muted); font-size: 7.5pt; }
.event .event-exception { padding-left: 7pt; border-left: 2pt solid var(--exp-navy); }

.signatures { display: grid; grid-template-columns: 3fr 3fr 2fr 2fr; gap: 12pt; margin-top: 34pt; }
.signatures div { padding-top: 3pt; border-top: 0.75pt solid var(--exp-ink); color: var(--exp-ink-soft); font-size: 7.5pt; }
`;
