/*
 * Brings the captured statement files into the package: it names their sources among the originals
 * to copy, later stages them through the payload's checked copy, and adds the resulting entries to
 * the shared contents.
 */
import { stageCapturedStatements } from '../../../statements/package-statements.ts';
import type { PackagePart } from '../export-state.ts';

/** Every package holds the files of the case's finalized statements. */
export const statements: PackagePart = {
  originalsToCopy: ({ retained }) => retained.files.statements.map(({ sourcePath }) => sourcePath),

  async add({ retained, originals, payload, contents, emitProgress }) {
    emitProgress('Adding finalized Statements');
    const entries = await stageCapturedStatements({
      files: retained.files.statements,
      originals,
      exportDir: payload.directory,
      copy: payload.copyFileAndHash,
    });
    contents.statementEntries.push(...entries);
  },
};
