import { startJobWorker } from '../../utils/job-worker.ts';

export interface JoinJobs {
  /** Returns the number of pages so far. */
  readonly appendPages: { readonly payload: { readonly pdf: Uint8Array }; readonly result: number };
  /** Draws each page of this PDF over the page of the same number, and returns the whole. */
  readonly finishWith: { readonly payload: { readonly pdf: Uint8Array }; readonly result: Uint8Array };
}

/** The worker that joins the stretches of one document. The caller closes it. */
export const openJoinedPdf = () => startJobWorker<JoinJobs>('join-pdf-worker.js');
