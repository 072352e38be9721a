import {
  isChainOfCustodyEvidence,
  isStandardFileExportItem,
  type TypedEvidence,
} from '../evidence/item-types.ts';
import type { ExportSections } from './export-result.ts';

/** Whether a package with these sections shows or holds the originals of an item. It can't be made if one is damaged. */
export const coveredBy =
  (requested: Partial<Pick<ExportSections, 'files' | 'evidenceCoc' | 'report'>>) =>
  (item: TypedEvidence): boolean =>
    Boolean(
      isChainOfCustodyEvidence(item)
        ? requested.evidenceCoc
        : requested.report || (requested.files && isStandardFileExportItem(item)),
    );
