/*
 * Checks and derives what a statement's content, signature and files must satisfy, without
 * touching the database. A draft may be incomplete: merging refuses only a malformed time.
 * Finalizing is strict and asks for provider, type, time, signature method and real content. The
 * signature method then decides the signature status, and that status decides whether a wet-signed
 * copy can follow. Each check throws on the first thing it finds wrong.
 */
import { sanitizeNoteHtmlForPdf } from '../../shared/note-sanitiser.ts';
import { QelNoteTemplateScaffold } from '../../shared/note-templates.ts';
import {
  DRAFT_CONTENT_FIELDS,
  type DraftContent,
  FINAL_SIGNATURE_STATUS,
  type SignatureMethod,
  type SignatureStatus,
  type StatementRecord,
  statementDraftContent,
} from '../../shared/statements/statement-record.ts';
import { QelTimeFormat } from '../../shared/time-format.ts';
import { normalizeSha256 } from '../../shared/values/hash.ts';
import { readText, sentText } from '../../shared/values/read.ts';

/**
 * Seconds are optional, the offset is not: '2024-05-01T09:30+02:00' passes, the same without
 * '+02:00' fails.
 */
export const OFFSET_TIMESTAMP_RE =
  /^\d{4}-\d\d-\d\dT([01]\d|2[0-3]):[0-5]\d(:[0-5]\d(\.\d{1,3})?)?(Z|[+-]([01]\d|2[0-3]):[0-5]\d)$/;

/** Returns an entered time as entered, never converted to UTC; null for an empty one that isn't required. */
export function normalizeOffsetTimestamp(
  value: unknown,
  fieldName: string,
  { required = false } = {},
): string | null {
  const text = readText(value);
  if (!text && !required) return null;
  // The pattern alone would let month 13 through, so the date part is checked separately.
  if (OFFSET_TIMESTAMP_RE.test(text) && QelTimeFormat.normalizeDateOnly(text.slice(0, 10))) return text;
  throw new Error(`${fieldName} must be a valid ISO 8601 date and time with an explicit UTC offset.`);
}

export function requireSha256(value: unknown, name: string): string {
  const hash = normalizeSha256(value);
  if (!hash) throw new Error(`${name} must be a SHA-256 hash.`);
  return hash;
}

/** Applies a page's fields to the stored content. A field that is absent or not a text keeps its stored value. */
export function mergeDraftContent(payload: unknown, stored?: DraftContent): DraftContent {
  const given = statementDraftContent(payload);
  const fields = DRAFT_CONTENT_FIELDS.map((field) => {
    // An empty text that was sent replaces the stored one, so a field can be cleared; only a
    // missing value falls back. The body alone keeps its outer blanks.
    const text = sentText(given[field]) ?? stored?.[field] ?? '';
    return [field, field === 'bodyHtml' ? text : text.trim()];
  });
  const content: DraftContent = Object.fromEntries(fields);
  // An empty time passes, but a malformed one refuses the whole save.
  normalizeOffsetTimestamp(content.takenAt, 'Statement taken_at');
  return content;
}

export function deriveFinalSignatureState(
  signatureMethod: string,
  finalizedAt: string,
): { readonly signatureStatus: SignatureStatus; readonly signedAt: string | null } {
  const method = signatureMethod.trim();
  // Looks at own keys only, so neither '' nor an inherited name such as 'toString' passes as a
  // method.
  if (!Object.hasOwn(FINAL_SIGNATURE_STATUS, method)) {
    throw new Error('Select a Statement signature method before finalization.');
  }
  const signatureStatus = FINAL_SIGNATURE_STATUS[method as SignatureMethod];
  return { signatureStatus, signedAt: isSignedAtFinalization(signatureStatus) ? finalizedAt : null };
}

/**
 * For these two, finalizing is the moment of signing. A status of 'pending_wet' gets its time
 * later, with the signed copy.
 */
export const isSignedAtFinalization = (status: string): boolean =>
  status === 'acknowledged' || status === 'signed_external';

export function assertSignedOriginalIsAttached({ signatureMethod, sourceKind }: StatementRecord): void {
  if (signatureMethod === 'external_signed' && sourceKind !== 'attached') {
    throw new Error('Signed attached original requires a trusted attached original before finalization.');
  }
}

/** Refuses a draft that lacks something a finalized statement must have. */
export function assertReadyToFinalize(draft: StatementRecord): void {
  if (!draft.providerName.trim()) throw new Error('Statement provider is required before finalization.');
  if (!draft.statementForm.trim()) throw new Error('Statement type is required before finalization.');
  normalizeOffsetTimestamp(draft.takenAt, 'Statement taken_at', { required: true });
  // Only the status is needed here, so the time is left empty. The call also refuses a draft
  // without a signature method.
  const { signatureStatus } = deriveFinalSignatureState(draft.signatureMethod, '');
  assertSignedOriginalIsAttached(draft);
  if (signatureStatus === 'acknowledged' && !draft.signerName.trim()) {
    throw new Error('Signer name is required for typed acknowledgment.');
  }
  if (draft.sourceKind === 'authored') {
    // Template scaffolding is removed first, so a template that nobody filled in counts as empty.
    const written = QelNoteTemplateScaffold.stripTemplateScaffoldContent(draft.bodyHtml);
    // Judged as printed too: text inside a script or a form never reaches the PDF.
    if ([written, sanitizeNoteHtmlForPdf(written)].every(hasText)) return;
    throw new Error('Statement text is required before finalization.');
  }
  if (!draft.originalRelativePath || !draft.originalSha256) {
    throw new Error('Attached Statements require a retained original and SHA-256 hash before finalization.');
  }
}

/**
 * Tags and non-breaking spaces don't count as text: '<p>&nbsp;</p>' becomes '' and fails,
 * '<p>Hi</p>' leaves 'Hi' and passes. A body with nothing but an image fails, too.
 */
const hasText = (markup: string): boolean => /\S/.test(markup.replace(/<[^<>]*>|&nbsp;|&#160;/gi, ''));

/** Refuses a revision that can't take a wet-signed copy. */
export function assertAwaitsWetSignature(statement: StatementRecord): void {
  if (statement.signedCopySha256 || statement.signedCopyRelativePath) {
    throw new Error('A wet-signed copy is already attached to this statement revision.');
  }
  if (statement.status !== 'finalized' || statement.signatureStatus !== 'pending_wet') {
    throw new Error('Only a finalized statement awaiting a wet signature can accept a signed copy.');
  }
}
