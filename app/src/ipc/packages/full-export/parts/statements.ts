import { stageCapturedStatements } from '../../../outputs/originals/package-retained-originals.ts';
import type { PackagePart } from '../export-state.ts';

/** Every package holds the files of the case's finalized statements. */
export const statements: PackagePart = {
  originalsToCopy: ({ retained }) => retained.descriptors.map(({ sourcePath }) => sourcePath),

  async add({ guard, retained, originals, payload, contents, emitProgress }) {
    emitProgress('Adding finalized Statements');
    const entries = await stageCapturedStatements({
      statements: retained.statements,
      dataRoot: guard.dataDir,
      originals,
      exportDir: payload.directory,
      copy: payload.copyFileAndHash,
    });
    contents.statementEntries.push(...entries);
  },
};
