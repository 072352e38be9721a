import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import type { EvidenceItem } from '../../src/shared/cases/evidence-item.ts';
import { redrawCase } from '../page/open-case.ts';
import type { PageState } from '../page/state.ts';
import type { UnseenFiles } from './compress-files.ts';
import { isOwnTick } from './own-ticks.ts';

type OpenCase = Pick<PageState, 'bundle'>;

/** An ordinary file. Items in the chain of custody belong to the Evidence tab. */
const isFileItem = ({ itemType }: EvidenceItem): boolean => !itemType || itemType === 'file';

/** The ordinary files of the open case, newest first. */
export const activeCaseFiles = ({ bundle }: OpenCase): EvidenceItem[] =>
  bundle?.evidence.filter(isFileItem) ?? [];

/** Look a file up again before acting on it: it may have been removed, or its case closed, since it was drawn. */
export const activeCaseFilesItem = ({ bundle }: OpenCase, id: number | null): EvidenceItem | undefined =>
  bundle?.evidence.find((item) => item.id === id && isFileItem(item));

/**
 * The file that a list selects: the given one or, once it has been removed, the one in its place, so that the user stays
 * there in a long list. A file that only the filter hides gives way to the first one.
 */
export function fileToSelect(
  state: OpenCase,
  id: number | null,
  { listed, before }: { readonly listed: readonly EvidenceItem[]; readonly before: readonly EvidenceItem[] },
): EvidenceItem | undefined {
  const chosen = listed.find((item) => item.id === id);
  if (chosen || activeCaseFilesItem(state, id)) return chosen ?? listed[0];
  const place = before.findIndex((item) => item.id === id);
  return listed[Math.max(0, Math.min(place, listed.length - 1))];
}

/** The files that are ticked for export, in list order. */
export const getEvidenceSelectionIds = (state: OpenCase): number[] =>
  activeCaseFiles(state)
    .filter(({ exportSelected }) => exportSelected === 1)
    .map(({ id }) => id);

/** The files ticked for export that the user may not know of; `shown` are those in the list on screen. */
export function unseenTicksOf(state: OpenCase, shown: readonly EvidenceItem[]): UnseenFiles[] {
  const ticked = activeCaseFiles(state).filter(({ exportSelected }) => exportSelected === 1);
  const inList = new Set(shown.map(({ id }) => id));
  const namesOf = (items: readonly EvidenceItem[]) => items.map(({ originalName }) => originalName);
  return [
    {
      why: 'Ticked or added by a colleague since you opened the case:',
      names: namesOf(ticked.filter(({ id }) => !isOwnTick(id))),
    },
    {
      why: 'Ticked, but not in the list at the moment:',
      names: namesOf(ticked.filter(({ id }) => isOwnTick(id) && !inList.has(id))),
    },
  ];
}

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
