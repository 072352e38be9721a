import { randomUUID } from 'node:crypto';
import { mkdir, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { codeOf, messageOf, QelError } from '../../shared/errors.ts';
import type { Html } from '../../shared/reports/html.ts';
import { countOf } from '../../shared/text.ts';
import type { PrintSettings, PrintWindow, Shell } from '../../shell/shell.ts';
import {
  assertFileJobAuthority,
  type FileJobAuthority,
  type FileOperation,
  getFileJobAuthority,
  removeFile,
  removeTree,
  revalidateFileJobAuthority,
  runAbortableFileOperation,
} from '../../utils/files/index.ts';
import { logFor } from '../../utils/rolling-log.ts';
import { type Bookmark, linkHeadings } from './bookmarks.ts';
import { cutDocument } from './cut-document.ts';
import { openJoinedPdf } from './joined-pdf.ts';

export interface PdfRenderOptions {
  readonly landscape?: boolean;
  /** From `buildStandardPdfFooterTemplate`. */
  readonly footerTemplate?: string;
  readonly headerTemplate?: string;
  /** For a document that is laid out to fill its pages. Others get the usual margins. */
  readonly margins?: PrintSettings['margins'];
  /** Tags serve screen readers. Switch them off for long logs and manifests, which they make many times larger. */
  readonly isTagged?: boolean;
  /** The path of an image that is too large for the document itself, which shows it as a file. */
  readonly picture?: string | undefined;
}

type PrintJob = PdfRenderOptions & {
  /** The document is a part of a longer one, which gets its header and footer later. */
  readonly isStretch?: boolean;
  readonly signal?: AbortSignal | undefined;
};
type Print = (htmlPath: string, job?: PrintJob) => Promise<Buffer>;

/** Prints A4 PDFs. A print is refused, also afterwards, if the request that asked for it has lost its authority. */
interface PdfRenderer {
  generatePdf(htmlPath: string, options?: PdfRenderOptions): Promise<Buffer>;
  /** The same for a document in memory, which is written to a private file for the time of the print. */
  printHtml(document: string | Html, options?: PdfRenderOptions): Promise<Buffer>;
}

/** Prints one document after another in one hidden window. */
export interface PdfRenderSession extends PdfRenderer {
  /** Refuses the prints that haven't started, waits for the running one and closes the window. */
  dispose(): Promise<void>;
}

/** Each print has a window of its own. For many documents, use a session. */
export interface PdfPrinter extends PdfRenderer {
  /** `onProgress` is told how far a long document is, such as "120 pages so far". */
  createPdfRenderSession(onProgress?: LongPrint['onProgress']): PdfRenderSession;
  /** Starts the browser in the background, so that the first print doesn't wait for it. */
  warmUp(): void;
}

/** A list of more rows is printed without tags. */
export const MAX_TAGGED_ROWS = 500;

/** Small enough to build in a few milliseconds, since the host answers only between two writes. */
const WRITTEN_AT_ONCE = 16 * 1024;

/**
 * By how many inches a portrait A4 page is longer than a Letter sheet, on which many readers print. The last text, the
 * page number and the marking stay above.
 */
const LONGER_THAN_LETTER = 0.72;
/** By how many inches the sides of a landscape page are wider, for the same reason. The browser cuts off borders at some widths. */
const INSET_FOR_LETTER = 0.275;

const log = logFor('print');

export function createPdfPrinter(
  shell: Pick<Shell, 'openPrintWindow' | 'preparePrinting'>,
  localStateDir: string,
): PdfPrinter {
  const folder = join(localStateDir, 'print-documents');
  const warn = (error: unknown) =>
    log.warn('A printed document could not be removed.', { error: messageOf(error) });
  // A crash during a print leaves the document, which holds case data in plain text.
  const cleared = removeTree(folder).catch(warn);

  const fromMemory =
    (print: Print, run: RunLongPrint): PdfRenderer['printHtml'] =>
    async (document, options = {}) => {
      const path = join(folder, `${randomUUID()}.html`);
      await cleared;
      await mkdir(folder, { recursive: true, mode: 0o700 });
      const write = (text: string | Iterable<string>) => writeFile(path, text, { mode: 0o600 });
      try {
        if (typeof document !== 'string' && options.isTagged === false) {
          return await printLongDocument(document, write, run, (job) => print(path, { ...options, ...job }));
        }
        await write(typeof document === 'string' ? document : inChunks(document.pieces()));
        return await print(path, options);
      } finally {
        await removeFile(path).catch(warn);
      }
    };

  async function generatePdf(htmlPath: string, options?: PrintJob): Promise<Buffer> {
    const session = openSession(shell);
    const pdf = await session.generatePdf(htmlPath, options).finally(session.dispose);
    await checkAuthority(getFileJobAuthority());
    return pdf;
  }

  return {
    generatePdf,
    printHtml: fromMemory(generatePdf, runWatched),
    createPdfRenderSession(onProgress = () => {}) {
      const session = openSession(shell);
      return { ...session, printHtml: fromMemory(session.generatePdf, (work) => work({ onProgress })) };
    },
    warmUp: () => shell.preparePrinting(),
  };
}

interface LongPrint {
  /** Throws if the print has been cancelled. */
  readonly onProgress: (progress: string) => void;
  readonly signal?: AbortSignal;
}
type RunLongPrint = (work: (running: LongPrint) => Promise<Buffer>) => Promise<Buffer>;

/** Shows the print in the operation centre, where the user can cancel it. */
const runWatched: RunLongPrint = async (work) => {
  const print = async ({ signal, reportProgress }: FileOperation) => {
    const onProgress = (progress: string) => {
      reportProgress({ currentStep: `Printing: ${progress}` });
      signal.throwIfAborted();
    };
    return { pdf: await work({ onProgress, signal }) };
  };
  try {
    return (await runAbortableFileOperation('pdfPrint', print, { noOverallDeadline: true })).pdf;
  } catch (error) {
    if (codeOf(error) !== 'FILE_JOB_CANCELED') throw error;
    throw new QelError('FILE_JOB_CANCELED', 'Printing was cancelled. Nothing was saved.', { cause: error });
  }
};

/**
 * Prints a long document in stretches, each in a new window, since a renderer needs ever more memory for each page.
 * Headers and footers are printed last, on as many empty pages: only then is the number of pages known.
 */
async function printLongDocument(
  document: Html,
  write: (text: string | Iterable<string>) => Promise<void>,
  run: RunLongPrint,
  print: (job?: PrintJob) => Promise<Buffer>,
): Promise<Buffer> {
  const stretches = cutDocument(document);
  let stretch = stretches.next();
  let bookmarks: Bookmark[] = [];
  const writeStretch = (pieces: Iterable<string> = []) => {
    bookmarks = [];
    return write(inChunks(linkHeadings(pieces, bookmarks)));
  };
  await writeStretch(stretch.value);
  stretch = stretches.next();
  if (stretch.done) return withBookmarks(await print(), bookmarks);

  return run(async ({ onProgress, signal }) => {
    const joined = openJoinedPdf();
    let pageCount = 0;
    async function append(): Promise<void> {
      onProgress(`${countOf(pageCount, 'page')} so far`);
      pageCount = await joined.run('appendPages', {
        pdf: await print({ isStretch: true, signal }),
        bookmarks,
      });
    }
    try {
      await append();
      for (; !stretch.done; stretch = stretches.next()) {
        await writeStretch(stretch.value);
        await append();
      }
      onProgress(`numbering ${countOf(pageCount, 'page')}`);
      await write('<div style="break-before:page">&nbsp;</div>'.repeat(pageCount));
      return Buffer.from(await joined.run('finishWith', { pdf: await print({ signal }) }));
    } finally {
      await joined.close();
    }
  });
}

async function withBookmarks(pdf: Buffer, bookmarks: readonly Bookmark[]): Promise<Buffer> {
  if (!bookmarks.length) return pdf;
  const joined = openJoinedPdf();
  try {
    await joined.run('appendPages', { pdf, bookmarks });
    return Buffer.from(await joined.run('finishWith', {}));
  } finally {
    await joined.close();
  }
}

function* inChunks(pieces: Iterable<string>): Generator<string> {
  let chunk = '';
  for (const piece of pieces) {
    chunk += piece;
    if (chunk.length < WRITTEN_AT_ONCE) continue;
    yield chunk;
    chunk = '';
  }
  yield chunk;
}

function openSession(
  shell: Pick<Shell, 'openPrintWindow'>,
): Pick<PdfRenderSession, 'dispose'> & { readonly generatePdf: Print } {
  let window: PrintWindow | undefined;
  let isClosed = false;
  let queue: Promise<unknown> = Promise.resolve();

  function assertOpen(): void {
    if (isClosed) throw new QelError('QEL_PDF_SESSION_CLOSED', 'PDF render session is closed.');
  }

  async function closeWindow(): Promise<void> {
    const closing = window?.close();
    window = undefined;
    await closing;
  }

  async function render(htmlPath: string, options: PrintJob, authority: FileJobAuthority | null) {
    assertOpen();
    await checkAuthority(authority);
    assertOpen();
    const stop = () => void closeWindow(); // The running print fails at once.
    options.signal?.addEventListener('abort', stop);
    try {
      if (window?.isClosed || options.isStretch) await closeWindow();
      window ??= await shell.openPrintWindow();
      const pdf = await window.print(htmlPath, printSettingsOf(options));
      await checkAuthority(authority);
      return pdf;
    } catch (error) {
      await closeWindow();
      throw error;
    } finally {
      options.signal?.removeEventListener('abort', stop);
    }
  }

  return {
    generatePdf(htmlPath, options = {}) {
      const authority = getFileJobAuthority();
      const job = queue.then(() => render(htmlPath, options, authority));
      queue = job.catch(() => {}); // The job's caller gets the failure; the jobs behind it still run.
      return job;
    },
    async dispose() {
      isClosed = true;
      await queue;
      await closeWindow();
    },
  };
}

async function checkAuthority(authority: FileJobAuthority | null): Promise<void> {
  await revalidateFileJobAuthority(authority);
  assertFileJobAuthority(authority);
}

function printSettingsOf({ isStretch, ...options }: PrintJob): PrintSettings {
  const { landscape = false, headerTemplate = '', footerTemplate = '', isTagged = true, picture } = options;
  const lift = landscape || options.margins ? 0 : LONGER_THAN_LETTER;
  const inset = landscape && !options.margins ? INSET_FOR_LETTER : 0;
  const usualMargins = {
    top: headerTemplate ? 0.82 : 0.5,
    bottom: headerTemplate || footerTemplate ? 0.65 + lift : 0.5,
    sides: 0.6 + inset,
  };
  const lifted =
    footerTemplate &&
    `<div style="box-sizing:border-box;width:100%;padding:0 ${inset}in ${lift}in">${footerTemplate}</div>`;
  const templates = isStretch
    ? { headerTemplate: '', footerTemplate: '' }
    : { headerTemplate, footerTemplate: lifted };
  return { landscape, ...templates, isTagged, picture, margins: options.margins ?? usualMargins };
}
