import type { MutationResult } from '../mutation-result.ts';

export interface AddedPhysicalItem extends MutationResult {
  readonly evidenceId: number;
}

export interface AttachedMedia {
  readonly ok: true;
  readonly committed: true;
  readonly evidenceId: number;
  /** The file is attached, but temporary files remain. */
  readonly cleanupIncomplete?: true;
}

export interface AttachedPhoto extends AttachedMedia {
  readonly imagePath: string;
  /** A small JPEG, or '' when none could be made. */
  readonly dataUri: string;
  readonly previewUnavailable?: true;
}

export interface AttachedFile extends AttachedMedia {
  readonly attachmentName: string;
  readonly attachmentHash: string;
  readonly sizeBytes: number;
}

/** The user closed the file dialog, or cancelled the intake before the file was attached. */
export interface CanceledAttachment {
  readonly ok: false;
  readonly canceled: true;
  readonly cleanupIncomplete?: true;
}

export type CustodyMediaAttachResult<Attached extends AttachedMedia> = Attached | CanceledAttachment;

export type StoredPhotoPreview =
  | { readonly ok: true; readonly dataUri: string }
  /** The reason is a sentence for the user, if the photo isn't it. */
  | { readonly ok: false; readonly reason?: string };

/** An item whose photo or attachment could not be moved into the evidence root. */
export interface RelocationFailure {
  readonly evidenceId: number;
  readonly reason: string;
}
