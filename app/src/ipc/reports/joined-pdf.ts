import { startJobWorker } from '../../utils/job-worker.ts';
import type { Bookmark } from './bookmarks.ts';

export interface JoinJobs {
  /** Returns the number of pages so far. */
  readonly appendPages: {
    readonly payload: { readonly pdf: Uint8Array; readonly bookmarks: readonly Bookmark[] };
    readonly result: number;
  };
  /** Adds the bookmarks and draws each page of this PDF, if any, over the page of the same number. Returns the whole. */
  readonly finishWith: { readonly payload: { readonly pdf?: Uint8Array }; readonly result: Uint8Array };
}

/** The worker that joins the stretches of one document. The caller closes it. */
export const openJoinedPdf = () => startJobWorker<JoinJobs>('join-pdf-worker.js');
