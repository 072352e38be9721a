import type { QelDb } from '../../../db/qel-db.ts';
import type { ExportSections } from '../../../shared/packages/export-result.ts';
import type {
  PackageRetainedOriginals,
  RetainedArea,
} from '../../outputs/originals/package-retained-originals.ts';
import { retainRecon } from '../../recon/retained-recon.ts';
import { retainStatements } from '../../statements/package-statements.ts';

interface Scope {
  readonly db: QelDb;
  readonly caseId: number;
  readonly dataRoot: string;
  readonly requested: Pick<ExportSections, 'recon'>;
}

const NOTHING: RetainedArea = { readRecords: () => null, listFiles: () => [] };

/** The areas that keep files for a case; one line for each. */
export const retainedAreas = (scope: Scope) => ({
  recon: scope.requested.recon ? retainRecon(scope) : NOTHING,
  statements: retainStatements(scope),
});

export type RetainedOriginals = PackageRetainedOriginals<ReturnType<typeof retainedAreas>>;
