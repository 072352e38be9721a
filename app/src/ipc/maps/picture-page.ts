import { pathToFileURL } from 'node:url';
import { type Html, html } from '../../shared/reports/html.ts';

/** One landscape page on which the element `.map` takes all the room that the rest leaves. */
export const PICTURE_PAGE_CSS = `
body { padding-right: 1px; }
.overview { display: flex; flex-direction: column; height: 178mm; overflow: hidden; }
.overview > * { flex: none; }
.overview .export-header { margin-bottom: 0; padding-bottom: 4pt; }
.overview .export-subtitle { margin-top: 1pt; font-size: 8.5pt; }
.overview .export-meta .export-subtitle { font-size: 7pt; }
.overview .export-stats { margin: 6pt 0; }
.overview .export-stat { padding: 3pt 8pt; }
.overview .export-stat-value { font-size: 11pt; }
.overview .map { flex: 1 1 0; min-height: 0; container-type: size; display: grid; place-items: center; }
.whole { width: 100cqw; height: 100cqh; object-fit: contain; }
`;

/** A picture for `.map`. The print must name the file, see `PdfRenderOptions.picture`. */
export const buildWholePicture = (path: string, alt: string): Html =>
  html`<img class="whole" src="${pathToFileURL(path).href}" alt="${alt}">`;
