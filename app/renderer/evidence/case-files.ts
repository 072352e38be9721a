import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import type { EvidenceItem } from '../../src/shared/cases/evidence-item.ts';
import { redrawCase } from '../page/open-case.ts';
import type { PageState } from '../page/state.ts';

type OpenCase = Pick<PageState, 'bundle'>;

/** An ordinary file. Items in the chain of custody belong to the Evidence tab. */
const isFileItem = ({ itemType }: EvidenceItem): boolean => !itemType || itemType === 'file';

/** The ordinary files of the open case, newest first. */
export const activeCaseFiles = ({ bundle }: OpenCase): EvidenceItem[] =>
  bundle?.evidence.filter(isFileItem) ?? [];

/** Look a file up again before acting on it: it may have been removed, or its case closed, since it was drawn. */
export const activeCaseFilesItem = ({ bundle }: OpenCase, id: number | null): EvidenceItem | undefined =>
  bundle?.evidence.find((item) => item.id === id && isFileItem(item));

/** The files that are ticked for export, in list order. */
export const getEvidenceSelectionIds = (state: OpenCase): number[] =>
  activeCaseFiles(state)
    .filter(({ exportSelected }) => exportSelected === 1)
    .map(({ id }) => id);

/** For `adopt` of `storeInCase`: these members of the items are now stored. */
export const withEvidence =
  (ids: readonly number[], stored: Partial<EvidenceItem>) =>
  (bundle: CaseBundle): CaseBundle => {
    const changed = new Set(ids);
    return {
      ...bundle,
      evidence: bundle.evidence.map((item) => (changed.has(item.id) ? { ...item, ...stored } : item)),
    };
  };

/** Selects the item in the Files tab and in File Intake. */
export function selectEverywhere({ caseWorkspace, intake }: PageState, id: number): void {
  caseWorkspace.selectedEvidenceId = id;
  intake.selectedEvidenceId = id;
  redrawCase();
}
