import type { QelDb } from '../../../db/qel-db.ts';
import { getClassificationDisplay } from '../report-export-primitives.ts';
import type { ReportBuilderContext } from './report-types.ts';

/** Throws if the database can't be read: the report must not call an item with a custody history "Not tracked". */
export function getReportExportBuilderContext(db: QelDb, caseId: number): ReportBuilderContext {
  const settings = db.getSettings();
  const states = Object.entries(db.listCustodyStates(caseId));
  return {
    settingsSnapshot: settings,
    cocStateMap: new Map(states.map(([id, { resultingState }]) => [Number(id), resultingState])),
    getClassificationDisplay: (code) => getClassificationDisplay(code, { settings }),
  };
}
