/*
 * Takes the user from a hit to its place in the case. openHit first makes the hit's case the
 * active one and, only if that succeeds, calls the opener of the hit's section. The openers switch
 * the view where needed and start named operations of the page through perform, so this code
 * doesn't import the parts that carry them out.
 */
import type { SearchHits, SearchSection } from '../../src/shared/search/search-result.ts';
import type { PartyKind } from '../cases/party-kinds.ts';
import { setActiveCase } from '../page/open-case.ts';
import { perform } from '../page/operations.ts';
import { switchView } from '../page/switch-view.ts';
import type { AnyHit } from './hit-kinds.ts';

type Opener<Section extends SearchSection> = (hit: SearchHits[Section]) => unknown;

const showNotes = (tab: string): void => {
  switchView('case');
  perform('centerTab', 'notes');
  perform('notesTab', tab);
};

/**
 * Called once for each party section when the table is built; the function it returns handles the
 * hits. _qelEntityId goes before id, and the operation gets a string either way: a hit with just
 * the id 7 passes '7'.
 */
const partyOpener =
  (kind: PartyKind) =>
  (hit: { readonly id?: number; readonly _qelEntityId?: string }): void => {
    switchView('case');
    perform('showParty', kind, String(hit._qelEntityId ?? hit.id));
  };

const showItem = ({ caseId, id }: SearchHits['files' | 'physical']) =>
  perform('viewImportedEvidenceItem', caseId, id);

const OPENERS: { readonly [Section in SearchSection]: Opener<Section> } = {
  cases: () => switchView('case'),
  people: partyOpener('people'),
  assets: partyOpener('assets'),
  vehicles: partyOpener('vehicles'),
  orgs: partyOpener('orgs'),
  places: partyOpener('places'),
  alarms: partyOpener('alarms'),
  notes: ({ matchSection }) => showNotes(matchSection),
  // The tab is chosen before the statement is opened. The result is returned so that openHit can
  // wait for it.
  statements({ id }) {
    showNotes('statements');
    return perform('openStatement', id);
  },
  files: showItem,
  physical: showItem,
  tasks: ({ id }) => perform('showWorkstreamEntry', 'tasks', id),
  findings: ({ id }) => perform('showWorkstreamEntry', 'findings', id),
  comments: ({ id }) => perform('showWorkstreamEntry', 'comments', id),
};

/** Opens the hit's case, and shows the hit where it belongs. If the case can't be opened, the search stays. */
export async function openHit(section: SearchSection, hit: AnyHit): Promise<void> {
  // The cast holds only if the hit comes from the given section, as the compiler can't link the
  // two.
  if (await setActiveCase(hit.caseId)) await (OPENERS[section] as (one: AnyHit) => unknown)(hit);
}
