/*
 * Supplies the stylesheet shared by the PDF documents, and the colours behind it.
 * `getSharedExportCss` writes the values of `TOKENS` into custom properties on `:root`, and the
 * rules spelled out below take their colours from those properties. The text is assembled on each
 * call, with the logo rules inserted among the header rules. Order matters there: the `--recon`
 * variants are as specific as the plain header classes they adjust, so they win only by standing
 * later. The `break-inside` and `break-after` rules keep table rows, stat blocks and the footer
 * whole, and hold headings to what follows them.
 */
import { getReportLogoCss } from '../../shared/reports/report-logo.ts';

/**
 * Each value goes into the stylesheet as it stands, so it must be a valid CSS colour. A new key
 * has no effect until the `:root` block gives it a property, and names can differ: `brandNavy`
 * becomes `--exp-navy`. `borderStrong`, for example, reaches the chip borders and the line under
 * table heads as `--exp-border-strong`. `brandNavy` and `ink` hold the same value but stay
 * separate, so titles can change colour without the body text. The object is frozen because
 * importers share it; as the values are strings, the shallow freeze covers all of it.
 */
export const TOKENS = Object.freeze({
  brandNavy: '#0f172a',
  brandBlue: '#1d4ed8',
  ink: '#0f172a',
  inkSoft: '#334155',
  inkMuted: '#64748b',
  border: '#dbe3ef',
  borderStrong: '#cbd5e1',
  surface: '#f8fafc',
  surfaceSoft: '#f1f5f9',
  white: '#ffffff',
});

/** The look of every PDF. It sets no `@page` margins, which would override the printer's and hit the footer. */
export const getSharedExportCss = (): string => `
:root {
  --exp-navy: ${TOKENS.brandNavy};
  --exp-blue: ${TOKENS.brandBlue};
  --exp-ink: ${TOKENS.ink};
  --exp-ink-soft: ${TOKENS.inkSoft};
  --exp-ink-muted: ${TOKENS.inkMuted};
  --exp-border: ${TOKENS.border};
  --exp-border-strong: ${TOKENS.borderStrong};
  --exp-surface: ${TOKENS.surface};
  --exp-surface-soft: ${TOKENS.surfaceSoft};
  --exp-white: ${TOKENS.white};
  --exp-sans: "IBM Plex Sans", "Segoe UI", "Noto Sans", "Noto Sans Arabic", "Noto Sans Hebrew", sans-serif;
  --exp-mono: "IBM Plex Mono", var(--exp-sans);
}
* { box-sizing: border-box; }
body { margin: 0; font: 9pt/1.45 var(--exp-sans); font-variant-ligatures: none; overflow-wrap: anywhere; }
h1, h2, h3, h4, p, dl, dd, figure { margin: 0; }
h1, h2, h3, h4, b, strong, th { font-weight: 600; }
h2, h3, h4 { break-after: avoid; }
img { max-width: 100%; }
code, .export-mono { font-family: var(--exp-mono); font-size: 0.94em; }
.export-shell { color: var(--exp-ink); }
.export-muted { color: var(--exp-ink-muted); }
.export-lines { white-space: pre-wrap; }
.export-whole { break-inside: avoid; }
.export-utc-offset { white-space: nowrap; }

.export-header { display: grid; grid-template-columns: minmax(0, 1fr) auto; gap: 0 18pt; align-items: start; margin-bottom: 12pt; padding-bottom: 10pt; border-bottom: 1.5pt solid var(--exp-navy); }
.export-brand { min-width: 0; }
.export-kicker { margin-bottom: 3pt; color: var(--exp-blue); font-size: 7.5pt; font-weight: 600; letter-spacing: 0.08em; text-transform: uppercase; }
.export-title { color: var(--exp-navy); font-size: 20pt; line-height: 1.2; letter-spacing: -0.01em; }
.export-subtitle { margin-top: 3pt; color: var(--exp-ink-soft); font-size: 10pt; }
.export-classification { grid-area: 2 / 1; justify-self: start; margin-top: 7pt; padding: 2pt 9pt; border: 0.75pt solid var(--exp-border-strong); border-radius: 99pt; background: var(--exp-surface); color: var(--exp-navy); font-size: 7.5pt; font-weight: 600; letter-spacing: 0.06em; text-transform: uppercase; }
.export-meta { grid-area: 1 / 2 / span 2; display: flex; flex-direction: column; align-items: flex-end; max-width: 75mm; text-align: right; }
.export-meta .export-subtitle { margin-top: 0; font-size: 8pt; }
.export-logo-wrap { display: flex; justify-content: flex-end; }
${getReportLogoCss()}
.export-header--recon { grid-template-columns: minmax(0, 1fr) auto 52mm; gap: 0 12pt; align-items: center; margin-bottom: 9pt; padding-bottom: 7pt; }
.export-brand--recon .export-title { font-size: 17pt; }
.export-header--recon .export-classification { grid-area: 1 / 2; justify-self: center; max-width: 55mm; margin-top: 0; text-align: center; }
.export-meta--recon { grid-area: 1 / 3; }

.export-chip-row { display: flex; flex-wrap: wrap; gap: 4pt; margin: 8pt 0; }
.export-chip { padding: 2pt 8pt; border: 0.75pt solid var(--exp-border-strong); border-radius: 99pt; background: var(--exp-surface); color: var(--exp-ink-soft); font-size: 8pt; }
.export-chip-label, .export-stat-label { color: var(--exp-ink-muted); font-size: 7pt; font-weight: 500; letter-spacing: 0.05em; text-transform: uppercase; }
.export-chip-label { margin-right: 4pt; }
.export-stats { display: grid; grid-template-columns: repeat(auto-fit, minmax(120px, 1fr)); gap: 6pt; margin: 8pt 0; break-inside: avoid; }
.export-stat, .export-panel { padding: 7pt 9pt; border: 0.75pt solid var(--exp-border); border-radius: 4pt; }
.export-stat { background: var(--exp-surface); }
.export-stat-value { color: var(--exp-navy); font-size: 14pt; font-weight: 600; line-height: 1.3; }
.export-stat-sub { color: var(--exp-ink-soft); font-size: 8pt; }
.export-panel { background: var(--exp-white); }
.export-section-title { display: flex; align-items: center; gap: 8pt; margin: 16pt 0 6pt; color: var(--exp-blue); font-size: 8pt; font-weight: 600; letter-spacing: 0.07em; text-transform: uppercase; break-after: avoid; }
.export-section-title::after { content: ""; flex: 1; border-top: 0.75pt solid var(--exp-border); }
.export-empty { padding: 14pt; border: 0.75pt dashed var(--exp-border-strong); border-radius: 4pt; color: var(--exp-ink-muted); text-align: center; }

.export-facts { display: grid; grid-template-columns: 32mm minmax(0, 1fr); gap: 2.5pt 10pt; }
.export-facts dt { color: var(--exp-ink-soft); font-weight: 600; }
.export-table { width: 100%; border-collapse: collapse; table-layout: fixed; font-size: 8pt; }
.export-table th, .export-table td { padding: 3.5pt 4pt; border-bottom: 0.5pt solid var(--exp-border); text-align: left; vertical-align: baseline; }
.export-table thead th { border-bottom-color: var(--exp-border-strong); background: var(--exp-surface-soft); color: var(--exp-ink-soft); font-size: 7.5pt; }
.export-table tr { break-inside: avoid; }
.export-table .export-right { text-align: right; }
.export-table .export-center { text-align: center; }

.export-footer { display: grid; grid-template-columns: 1fr auto 1fr; gap: 10pt; margin-top: 16pt; padding-top: 6pt; border-top: 0.75pt solid var(--exp-border); color: var(--exp-ink-muted); font-size: 7.5pt; break-inside: avoid; }
.export-footer-center { text-align: center; }
.export-footer-right { text-align: right; }
`;
