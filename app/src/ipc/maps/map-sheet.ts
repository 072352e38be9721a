import type { QelDb } from '../../db/qel-db.ts';
import type { CaseBundleCase } from '../../shared/cases/case-bundle.ts';
import type { MapItem, MapState, MapWorkspace } from '../../shared/cases/map-records.ts';
import { caseNotFound } from '../../shared/errors.ts';

/** One map workspace with all that its picture and its documents show. A case bundle is one, too. */
export interface MapSheet {
  readonly case: Pick<CaseBundleCase, 'id' | 'caseNo' | 'title' | 'classificationCode'>;
  readonly mapWorkspace: MapWorkspace;
  readonly mapItems: readonly MapItem[];
  readonly mapState: MapState;
}

/** Without a workspace id, reads the case's first workspace. */
export function readMapSheet(
  db: Pick<QelDb, 'getStatementCase' | 'requireMapWorkspace' | 'listMapItems' | 'getMapState'>,
  caseId: number,
  workspaceId?: string | null,
): MapSheet {
  const found = db.getStatementCase(caseId);
  if (!found) throw caseNotFound();
  const mapWorkspace = db.requireMapWorkspace(caseId, workspaceId);
  return {
    case: found,
    mapWorkspace,
    mapItems: db.listMapItems(caseId, mapWorkspace.id),
    mapState: db.getMapState(caseId, mapWorkspace.id),
  };
}
