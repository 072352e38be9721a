import { type ShownMap, withoutScene } from '../../db/maps/map-state.ts';
import type { QelDb } from '../../db/qel-db.ts';
import type { CaseBundleCase } from '../../shared/cases/case-bundle.ts';
import type { MapItem, MapWorkspace } from '../../shared/cases/map-records.ts';
import { caseNotFound, QelError } from '../../shared/errors.ts';

/** One map workspace with all that its picture and its documents show. */
export interface MapSheet extends ShownMap {
  readonly case: Pick<CaseBundleCase, 'id' | 'caseNo' | 'title' | 'classificationCode'>;
  readonly mapWorkspace: MapWorkspace;
}

type Database = Pick<QelDb, 'getStatementCase' | 'requireMapWorkspace' | 'readMap' | 'listMapItems'>;

/** Without a workspace id, reads the case's first workspace. */
export function readMapSheet(db: Database, caseId: number, workspaceId?: string | null): MapSheet {
  const found = db.getStatementCase(caseId);
  if (!found) throw caseNotFound();
  const mapWorkspace = db.requireMapWorkspace(caseId, workspaceId);
  return { case: found, mapWorkspace, ...db.readMap(caseId, mapWorkspace.id) };
}

/**
 * What the next lock freezes: what the map shows, with the present names of its records. Of a map that is locked already,
 * nobody has seen what its rows say now.
 */
export function readSheetToLock(db: Database, caseId: number, workspaceId?: string | null): MapSheet {
  const sheet = readMapSheet(db, caseId, workspaceId);
  const linkOf = ({ id, linkedEntityType, linkedEntityId }: MapItem) =>
    [id, linkedEntityType, linkedEntityId].join();
  const rows = db.listMapItems(caseId, sheet.mapWorkspace.id);
  const names = new Map(rows.map((row) => [linkOf(row), row.linkedEntityLabel]));
  const withName = (item: MapItem) => ({
    ...item,
    linkedEntityLabel: names.get(linkOf(item)) ?? item.linkedEntityLabel,
  });
  return { ...sheet, mapItems: sheet.mapItems.map(withName) };
}

export interface WatchedMapSheet {
  readonly sheet: MapSheet;
  /** Throws once anything on the sheet has changed. Reads it again only after a write to the database. */
  assertUnchanged(): void;
}

export function watchMapSheet(
  db: Database & Pick<QelDb, 'getChangeStamp'>,
  caseId: number,
  workspaceId: string,
  { read = readMapSheet, changed = mapChanged } = {},
): WatchedMapSheet {
  // The stamp is taken first, so that a write during the read leads to another read.
  let acceptedStamp = db.getChangeStamp();
  const sheet = read(db, caseId, workspaceId);
  const identity = identityOf(sheet);
  return {
    sheet,
    assertUnchanged() {
      const stamp = db.getChangeStamp();
      if (stamp === acceptedStamp) return;
      if (identityOf(read(db, caseId, workspaceId)) !== identity) throw changed();
      acceptedStamp = stamp;
    },
  };
}

/** A stored scene never changes, and is as large as the items. */
const identityOf = (sheet: MapSheet): string =>
  JSON.stringify({ ...sheet, mapState: withoutScene(sheet.mapState) });

export const mapChanged = (): Error =>
  new QelError('QEL_EXPORT_CONTEXT_CHANGED', 'The Incident Map or workspace changed. Reload and try again.');
