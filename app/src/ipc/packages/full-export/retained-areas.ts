/*
 * Asks statements, maps and recon what they keep for one case, handing each the same scope, and
 * returns the answers under one key per area. Maps and recon also get their section's request;
 * statements are asked without one.
 */
import type { QelDb } from '../../../db/qel-db.ts';
import type { ExportSections } from '../../../shared/packages/export-result.ts';
import { retainMaps } from '../../maps/package/exported-maps.ts';
import type { PackageRetainedOriginals } from '../../outputs/originals/package-retained-originals.ts';
import { retainRecon } from '../../recon/retained-recon.ts';
import { retainStatements } from '../../statements/package-statements.ts';

interface Scope {
  readonly db: QelDb;
  readonly caseId: number;
  readonly dataRoot: string;
  readonly evidenceRoot: string;
}

/** The areas that keep files for a case; one line for each. */
export const retainedAreas = (scope: Scope, requested: ExportSections) => ({
  statements: retainStatements(scope),
  maps: retainMaps(scope, requested.incidentMap),
  recon: retainRecon(scope, requested.recon),
});

/**
 * Derived from the object above, so an area added there appears in this type too.
 */
export type RetainedOriginals = PackageRetainedOriginals<ReturnType<typeof retainedAreas>>;
