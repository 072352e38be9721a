/*
 * Connects the statement channels to a workspace on disk and hands tests short calls for drafting,
 * finalizing and attaching. Each call goes through `ask` to the handler that
 * `registerStatementArea` has attached, so a test takes the path of a real request, while dialogs,
 * printer and desktop are replaced. The replacements share state with the test: `choose` sets what
 * the next open dialog returns, `printer` and `shown.button` can be changed at any time, and
 * `shown` collects what the handlers have displayed.
 */
import fs from 'node:fs';
import { dirname, join, relative } from 'node:path';
import type { StatementRecord } from '../../shared/statements/statement-record.ts';
import type { MessageBox } from '../../shell/shell.ts';
import type { AttachHandlers, Call } from '../access/call.ts';
import type { IpcHandlerContext } from '../handler-context.ts';
import { openExportWorkspace } from '../outputs/test-export.ts';
import { registerStatementArea } from './register.ts';

/**
 * Payload that `attachOriginal` sends as it is, while `draft` lays the test's own fields over it,
 * so `draft({ bodyHtml: '' })` changes one field and keeps the others.
 */
export const COMPLETE_DRAFT = {
  providerName: 'Mia Holt',
  statementForm: 'Witness',
  takenAt: '2025-03-04T09:15-05:00',
  bodyHtml: '<p>I saw a van.</p>',
  signatureMethod: 'wet_signature',
};

/** For tests: the statement channels on real files. Instead of a PDF, the printer returns the text `printer.pdf`. */
export function openStatementWorkspace(root?: string) {
  const workspace = openExportWorkspace(root);
  const { context, call, outputFolder } = workspace;
  const printer = {
    pdf: 'printed',
    // A test replaces this to act in the middle of printing. It is awaited before `pdf` is read,
    // so it may change the printed text too.
    whilePrinting: (): unknown => undefined,
    async printHtml() {
      await printer.whilePrinting();
      return Buffer.from(printer.pdf);
    },
  };
  // Stays in force until the next `choose`. Before the first one the dialog returns no files.
  let filePaths: string[] = [];
  const shown = { boxes: [] as MessageBox[], button: 0, files: [] as string[] };
  Object.assign(context.shell.dialogs, {
    showOpenDialog: async () => ({ filePaths }),
    // `push` returns the new length, which is at least 1, so the expression always goes on to the
    // button.
    showMessageBox: async (box: MessageBox) => shown.boxes.push(box) && shown.button,
  });
  Object.assign(context.shell, { openPath: async (path: string) => void shown.files.push(path) });
  const handlers: Record<string, (payload: object, call: Call) => unknown> = {};
  // Keeps the handlers by channel name and ignores the table that comes with them.
  const attach = ((_table: object, given: object) => Object.assign(handlers, given)) as AttachHandlers;
  registerStatementArea({ ...context, attach, printer, beforeQuit() {} } as unknown as IpcHandlerContext);

  const ask = async (verb: string, payload: object) =>
    (await handlers[`statement:${verb}`]?.(payload, call)) as StatementRecord;
  const caseFolder = join(context.dataDir, 'statements', 'case-1');

  /** Answers the next open dialog with a new file. */
  function choose(name: string, content: string): void {
    const path = join(dirname(outputFolder), name);
    fs.writeFileSync(path, content);
    filePaths = [path];
  }

  return {
    ...workspace,
    printer,
    /** What the user has seen of the desktop, and the button of the next message box. */
    shown,
    ask,
    caseFolder,
    pathOf: (stored: string) => join(context.dataDir, stored),
    draft: (content: object = {}) =>
      ask('createDraft', { caseId: 1, payload: { ...COMPLETE_DRAFT, ...content } }),
    // Sends the version of the record it is given, so a test can pass an outdated record to
    // provoke a conflict.
    finalize: ({ id, editVersion }: StatementRecord) =>
      ask('finalize', { statementId: id, expectedEditVersion: editVersion }),
    attachOriginal(name = 'letter.txt') {
      choose(name, 'original');
      return ask('attachOriginal', { caseId: 1, payload: COMPLETE_DRAFT });
    },
    attachSigned(
      { id }: StatementRecord,
      name = 'scan.PDF',
      signedAt = '2025-03-05T10:00+02:00',
      content = '%PDF-signed',
    ) {
      choose(name, content);
      return ask('attachWetSignedCopy', { statementId: id, signedAt });
    },
    /** Every file of the case's statements but the folder markers, hidden ones included. */
    files: () =>
      (fs.existsSync(caseFolder) ? fs.readdirSync(caseFolder, { recursive: true, withFileTypes: true }) : [])
        .filter((entry) => entry.isFile() && entry.name !== '.qel-managed')
        .map((entry) => relative(caseFolder, join(entry.parentPath, entry.name)).replaceAll('\\', '/'))
        .sort(),
  };
}

export type StatementWorkspace = ReturnType<typeof openStatementWorkspace>;
