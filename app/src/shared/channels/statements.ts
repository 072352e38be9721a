/*
 * Ties each statement operation to a channel name, a role, a function that packs the caller's
 * positional arguments into one payload object, and the type of the answer. The packing functions
 * fix the property names that travel over the channel, so renaming one changes the message itself.
 * Lists and single reads name the 'viewer' role; the other operations name 'officer', including
 * opening a file and exporting a PDF.
 */
import type { GeneratedExport } from '../outputs/saved-output.ts';
import type { StatementFile, StatementRecord, StoredStatement } from '../statements/statement-record.ts';
import { ofCase, toCase } from './common-payloads.ts';
import { answers, channel } from './define.ts';

/** The answer when the user closes the system dialog. */
export const STATEMENT_DIALOG_CANCELED = { ok: false, canceled: true, reason: 'cancelled' } as const;
/**
 * Derived from the constant, so the literal values stay in the type. Both attach channels and the
 * PDF export include it in their answers, because a closed dialog is an ordinary answer there.
 */
export type StatementDialogCanceled = typeof STATEMENT_DIALOG_CANCELED;

/**
 * Shared by the single read and the PDF export, which need nothing but the id.
 */
const ofStatement = (statementId: number) => ({ statementId });
/**
 * Without a second argument the key is still there: `toStatement(7)` gives `{ statementId: 7,
 * payload: undefined }`.
 */
const toStatement = (statementId: number, payload?: object) => ({ statementId, payload });

/**
 * Finalizing requires `expectedEditVersion`, so a caller has to say which edit state it means,
 * while `actor` may be left out.
 */
export const statementChannels = {
  statementList: channel('statement:list', 'viewer', ofCase, answers<StatementRecord[]>()),
  statementGet: channel('statement:get', 'viewer', ofStatement, answers<StatementRecord | null>()),
  statementCreateDraft: channel('statement:createDraft', 'officer', toCase, answers<StatementRecord>()),
  statementUpdateDraft: channel(
    'statement:updateDraft',
    'officer',
    (statementId: number, patch: object) => ({ statementId, patch }),
    answers<StatementRecord>(),
  ),
  statementVoid: channel('statement:void', 'officer', toStatement, answers<StatementRecord>()),
  statementFinalize: channel(
    'statement:finalize',
    'officer',
    (statementId: number, expectedEditVersion: number, actor?: string) => ({
      statementId,
      expectedEditVersion,
      actor,
    }),
    answers<StoredStatement>(),
  ),
  statementCreateAmendment: channel(
    'statement:createAmendment',
    'officer',
    toStatement,
    answers<StatementRecord>(),
  ),
  statementAttachOriginal: channel(
    'statement:attachOriginal',
    'officer',
    toCase,
    answers<StoredStatement | StatementDialogCanceled>(),
  ),
  statementAttachWetSignedCopy: channel(
    'statement:attachWetSignedCopy',
    'officer',
    (statementId: number, signedAt: string, actor?: string) => ({ statementId, signedAt, actor }),
    answers<StoredStatement | StatementDialogCanceled>(),
  ),
  /** Opens a copy in the program that the system has for it. */
  statementOpenFile: channel(
    'statement:openFile',
    'officer',
    (statementId: number, file: StatementFile) => ({ statementId, file }),
    answers<{ readonly ok: true }>(),
  ),
  statementExportPdf: channel(
    'statement:exportPdf',
    'officer',
    ofStatement,
    answers<GeneratedExport | StatementDialogCanceled>(),
  ),
} as const;
