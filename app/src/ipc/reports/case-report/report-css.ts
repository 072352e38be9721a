export const REPORT_CSS = `
/* The printer would clip a border on the right edge. */
body { padding-right: 1px; }
@media screen { body { max-width: 820px; margin: auto; } }
.export-subtitle { font-size: 9pt; }
.export-subtitle > :first-child { margin-bottom: 2pt; color: var(--exp-ink); font-size: 11pt; font-weight: 500; }
.export-classification { grid-area: 2 / 1 / auto / -1; justify-self: center; }
.export-meta { grid-area: 1 / 2; }
h3 { margin-top: 8pt; font-size: 9pt; }

.blue { --tone: #1d4ed8; --tint: #e3edfe; }
.green { --tone: #15703a; --tint: #e0f6e7; }
.amber { --tone: #a8430b; --tint: #fdeccb; }
.red { --tone: #b91c1c; --tint: #fde5e5; }
.violet { --tone: #6d28d9; --tint: #eeeafd; }
.pink { --tone: #be185d; --tint: #fce7f3; }
.grey { --tone: #475569; --tint: #e9eef5; }
.strong, .name { font-weight: 600; }
.name { color: var(--exp-ink); font-size: 9pt; }
.small, .when { color: var(--exp-ink-muted); font-size: 7.5pt; }
.when { white-space: nowrap; }
.toned { color: var(--tone); }
.aside { color: var(--exp-ink-soft); font-style: italic; }
.body { margin-top: 3pt; }
.remark { color: var(--exp-ink-muted); }
.lead { margin-bottom: 5pt; font-size: 8pt; break-after: avoid; }
.total { margin-left: 8pt; color: var(--exp-ink-soft); letter-spacing: 0; text-transform: none; }
.pill { display: inline-block; max-width: 100%; padding: 0.5pt 5pt; border-radius: 6pt; background: var(--tint); color: var(--tone); font-size: 7pt; font-weight: 500; }
.pills { display: flex; flex-wrap: wrap; gap: 2.5pt; margin: 2pt 0; }
.card { min-width: 0; padding: 7pt 9pt; border: 0.75pt solid var(--exp-border); border-radius: 4pt; break-inside: avoid; }
.stack > * + * { margin-top: 5pt; }
.spread { display: grid; grid-template-columns: minmax(0, 1fr) auto; gap: 12pt; align-items: baseline; }
.icon { width: 1.1em; height: 1.1em; vertical-align: -0.17em; fill: none; stroke: currentColor; stroke-width: 1.6; stroke-linecap: round; stroke-linejoin: round; }

.details { display: grid; grid-template-columns: repeat(2, minmax(0, 1fr)); gap: 4pt 12pt; break-inside: avoid; }
.details > div { display: grid; grid-template-columns: 30mm minmax(0, 1fr); }
.details dt, .facts th { color: var(--exp-ink-muted); font-weight: 400; }
.facts { width: 100%; border-collapse: collapse; table-layout: fixed; }
.facts tr { break-inside: avoid; }
.facts th, .facts td { padding: 2pt 0; text-align: left; vertical-align: baseline; }
.facts th { width: 40mm; }
.facts .pills { margin: 0; }
.facts .pill { font-size: 7.5pt; }
.note { box-decoration-break: clone; white-space: pre-line; }
.note :is(p, div, li) { unicode-bidi: plaintext; }
.note :is(ul, ol) { margin: 3pt 0; padding-left: 16pt; white-space: normal; }
.note :is(h1, h2, h3, h4) { margin: 0 0 2pt; font-size: 10.5pt; }
.note * + :is(h1, h2, h3, h4) { margin-top: 6pt; }
.note p + p { margin-top: 4pt; }
.note :is([data-note-size="small"], font[size="1"]) { font-size: 7.5pt; }
.note :is([data-note-size="normal"], font[size="3"]) { font-size: 9pt; }
.note :is([data-note-size="large"], font[size="5"]) { font-size: 12pt; }

.parties { display: grid; grid-template-columns: repeat(auto-fill, minmax(230px, 1fr)); gap: 5pt; }
.party { display: grid; grid-template-columns: 48px minmax(0, 1fr); gap: 8pt; color: var(--exp-ink-soft); font-size: 8pt; }
.tile { display: grid; place-items: center; width: 48px; height: 48px; border-radius: 4pt; background: var(--tint); color: var(--tone); font-size: 16pt; object-fit: cover; }
.loss { font-size: 9pt; }
.loss .sum { background: var(--exp-surface); }
.task { display: grid; grid-template-columns: 21pt minmax(0, 1fr) auto; gap: 8pt; align-items: baseline; padding: 4pt 0; break-inside: avoid; }
.task + .task { border-top: 0.5pt solid var(--exp-border); }
.task > .pill { padding-inline: 0; font-weight: 600; text-align: center; }
.done { color: var(--exp-ink-muted); text-decoration: line-through; }
.reply { border-left: 2pt solid var(--exp-border-strong); }

.warning { margin-bottom: 6pt; padding: 7pt 9pt; border: 0.75pt solid #f5b971; border-radius: 4pt; background: #fff7ed; color: #9a3412; box-decoration-break: clone; }
.hashes { font: 6.5pt/1.5 var(--exp-mono); }
.hash { max-width: 32.5ch; font-size: 7pt; }
.fact { display: inline-block; width: 9ch; color: var(--exp-ink-muted); white-space: nowrap; }
table + .files { margin-top: 14pt; }
.files tbody { border-bottom: 0.5pt solid var(--exp-border); break-inside: avoid; }
.files tbody td { border-bottom: 0; }
.files tr + tr td { padding-top: 0; font-size: 7.5pt; }
.files tbody:where(:nth-of-type(even)), .striped tr:nth-child(even) { background: var(--exp-surface); }
.export-table .flagged { background: #fff3e4; color: #9a3412; }
.file-name, .manifest { word-break: break-all; }
.manifest { font: 7pt/1.45 var(--exp-mono); }
.pictures { display: grid; grid-template-columns: repeat(3, minmax(0, 1fr)); gap: 6pt; }
.pictures .card { padding: 5pt; font-size: 7.5pt; }
.frame { display: grid; place-items: center; height: 128px; margin-bottom: 4pt; border-radius: 2pt; background: var(--exp-surface-soft); text-align: center; }
.frame img { width: 100%; height: 128px; object-fit: contain; }

.signoff { display: grid; grid-template-columns: repeat(2, minmax(0, 1fr)); gap: 8pt; break-inside: avoid; }
.signoff .card { padding: 10pt 12pt 14pt; }
.signoff h3 { margin: 0; }
.signoff dt { margin-top: 7pt; color: var(--exp-ink-muted); font-size: 7.5pt; }
.signoff dd { min-height: 15pt; border-bottom: 0.75pt solid var(--exp-ink-muted); }
.signoff .signature { height: 30pt; }
`;
