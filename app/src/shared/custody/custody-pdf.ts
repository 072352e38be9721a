import type { SavedOutput } from '../outputs/saved-output.ts';

export type SavedCustodyPdf = SavedOutput & { readonly savedTo: string };

export interface UnsavedCustodyPdf {
  readonly ok: false;
  /** A sentence for the user. Absent when the user closed the save dialog. */
  readonly reason?: string;
  readonly canceled?: true;
  readonly cleanupIncomplete?: true;
}

/** Tell the two apart by `savedTo`: a PDF that was saved with a warning also has `ok` false. */
export type CustodyPdfResult = SavedCustodyPdf | UnsavedCustodyPdf;
