import type { EvidenceItem } from '../../src/shared/cases/evidence-item.ts';
import type { CustodyStateMap } from '../../src/shared/custody/custody-event.ts';
import { getEvidenceCode, isChainOfCustodyEvidence } from '../../src/shared/evidence/item-types.ts';
import { showHiddenControls } from '../../src/shared/reports/html.ts';
import type { PageContext } from '../page/context.ts';
import { createEvent } from '../page/event.ts';
import { followCase, onCaseLeft } from '../page/open-case.ts';
import { provide } from '../page/operations.ts';

declare module '../page/operations.ts' {
  interface PageOperations {
    /** The states that the Evidence tab loaded last. Empty until that tab has been opened for the case. */
    getCustodyStates(): CustodyStateMap;
  }
}

interface CustodyPanelState {
  /** Null until the host has answered for this case. An unknown state must not read as "Not tracked". */
  states: CustodyStateMap | null;
  haveStatesFailed: boolean;
  /** A state key, `UNTRACKED`, or '' for all items. */
  filterState: string;
  selectedEvidenceId: number | null;
}

/** The key for items without any custody event. */
export const UNTRACKED = 'untracked';

const initialState = (): CustodyPanelState => ({
  states: null,
  haveStatesFailed: false,
  filterState: '',
  selectedEvidenceId: null,
});

/** What the modules of the Evidence tab share. Reset when the case is left. */
export const custody = initialState();

let context: Pick<PageContext, 'api' | 'state'>;
let newestLoad: Promise<void>;
const listChanged = createEvent();

/** Runs when the states or the selection have changed. */
export const onCustodyListChanged = listChanged.on;

export const qelCustodyState = Object.freeze({
  init(given: typeof context): void {
    context = given;
    provide({ getCustodyStates: () => ({ ...custody.states }) });
    onCaseLeft(() => void Object.assign(custody, initialState()));
  },
});

/** The physical items and digital evidence files of the open case. */
export const getCocItems = (): EvidenceItem[] =>
  context.state.bundle?.evidence.filter(isChainOfCustodyEvidence) ?? [];

export const findCocItem = (id: number | null): EvidenceItem | undefined =>
  getCocItems().find((item) => item.id === id);

export const cocItemName = (item: EvidenceItem): string =>
  showHiddenControls(item.originalName || item.storedName) || getEvidenceCode(item);

/** Returns null while the states are unknown. */
export const stateKeyOf = ({ id }: EvidenceItem): string | null =>
  custody.states && (custody.states[id]?.resultingState ?? UNTRACKED);

export const filterCocItems = (): EvidenceItem[] =>
  getCocItems().filter((item) => !custody.filterState || stateKeyOf(item) === custody.filterState);

export function setCocSelection(evidenceId: number | null): void {
  custody.selectedEvidenceId = evidenceId;
  listChanged.emit();
}

/** Never rejects: a failure keeps the last states and sets `haveStatesFailed`. A superseded call waits for the newest. */
export async function loadCustodyStates(): Promise<void> {
  const { api, state } = context;
  if (!state.bundle) return;
  const isSameCase = followCase();
  const load: Promise<void> = api
    .evidenceCustodyStates(state.bundle.case.id)
    .catch((error) => console.error('The custody states could not be loaded.', error))
    .then((states) => {
      if (!isSameCase()) return undefined;
      if (load !== newestLoad) return newestLoad;
      custody.states = states ?? custody.states;
      custody.haveStatesFailed = !states;
      return listChanged.emit();
    });
  newestLoad = load;
  return load;
}
