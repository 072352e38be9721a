import type { QelDb } from '../../../db/qel-db.ts';
import type { PackageRetainedOriginals } from '../../outputs/originals/package-retained-originals.ts';
import { retainStatements } from '../../statements/package-statements.ts';

interface Scope {
  readonly db: QelDb;
  readonly caseId: number;
  readonly dataRoot: string;
}

/** The areas that keep files for a case; one line for each. */
export const retainedAreas = (scope: Scope) => ({
  statements: retainStatements(scope),
});

export type RetainedOriginals = PackageRetainedOriginals<ReturnType<typeof retainedAreas>>;
