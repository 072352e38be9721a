/*
 * Joins the stretches of one PDF into a single document that is kept in module state between jobs.
 * Each append copies the pages and notes where the bookmarks landed; the last job draws the
 * optional layer, writes the outline from those notes and returns the bytes. Pages and bookmarks
 * keep the order in which the stretches arrive.
 */
import {
  PDFArray,
  PDFDict,
  PDFDocument,
  PDFHexString,
  PDFName,
  PDFNumber,
  type PDFPage,
  type PDFRef,
} from 'pdf-lib';
import { answerJobs } from '../../utils/job-worker.ts';
import type { Bookmark } from './bookmarks.ts';
import type { JoinJobs } from './joined-pdf.ts';

interface Place {
  readonly title: string;
  readonly page: PDFRef;
  /** From the bottom of the page. */
  readonly y: number;
}

const joined = PDFDocument.create({ updateMetadata: false });
const places: Place[] = [];

answerJobs<JoinJobs>({
  async appendPages({ pdf, bookmarks }) {
    const [whole, stretch] = [await joined, await PDFDocument.load(pdf, { updateMetadata: false })];
    // While the whole has no pages, this is the first stretch, and it alone gives the title,
    // producer and date.
    if (!whole.getPageCount()) {
      whole.setTitle(stretch.getTitle() ?? '');
      whole.setProducer(stretch.getProducer() ?? '');
      whole.setCreationDate(stretch.getCreationDate() ?? new Date());
    }
    const pages = await whole.copyPages(stretch, stretch.getPageIndices());
    for (const page of pages) whole.addPage(page);
    places.push(...placesOf(bookmarks, stretch, pages));
    return whole.getPageCount();
  },
  async finishWith({ pdf }, { transfer }) {
    const whole = await joined;
    const layers = pdf ? await whole.embedPdf(pdf, [...whole.getPageIndices()]) : [];
    for (const [index, page] of whole.getPages().entries()) {
      const layer = layers[index];
      if (layer) page.drawPage(layer);
    }
    if (places.length) writeOutline(whole);
    const bytes = await whole.save();
    transfer(bytes.buffer as ArrayBuffer);
    return bytes;
  },
});

/** Where the stretch's bookmarks lie in the joined document, whose copies of its pages are given. */
function placesOf(bookmarks: readonly Bookmark[], stretch: PDFDocument, copies: readonly PDFPage[]): Place[] {
  const named = stretch.catalog.lookupMaybe(PDFName.of('Dests'), PDFDict);
  const originals = stretch.getPages();
  return bookmarks.flatMap(({ id, title }) => {
    const place = named?.lookupMaybe(PDFName.of(id), PDFArray);
    // The destination names a page by its reference within the stretch, which means nothing in the
    // whole. The copies are in the same order as the originals, so the index leads to the right
    // one. An unknown id gives -1, hence no page, and the bookmark is dropped.
    const page = copies[originals.findIndex(({ ref }) => ref === place?.get(0))];
    return place && page ? [{ title, page: page.ref, y: place.lookup(3, PDFNumber).asNumber() }] : [];
  });
}

function writeOutline({ context, catalog }: PDFDocument): void {
  const root = context.nextRef();
  // The references are reserved before any entry is written, because an entry points to the one
  // after it. Of three, the middle one has refs[0] as Prev and refs[2] as Next.
  const refs = places.map(() => context.nextRef());
  for (const [index, { title, page, y }] of places.entries()) {
    const entry = context.obj({ Parent: root, Dest: [page, 'XYZ', null, y, null] });
    entry.set(PDFName.of('Title'), PDFHexString.fromText(title));
    const [previous, own, next] = [refs[index - 1], refs[index], refs[index + 1]];
    if (previous) entry.set(PDFName.of('Prev'), previous);
    if (next) entry.set(PDFName.of('Next'), next);
    if (own) context.assign(own, entry);
  }
  const [first, last] = [refs[0], refs.at(-1)];
  if (!first || !last) return;
  context.assign(root, context.obj({ Type: 'Outlines', First: first, Last: last, Count: refs.length }));
  catalog.set(PDFName.of('Outlines'), root);
}
