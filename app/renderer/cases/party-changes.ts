import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import type { EntryChange, UpdatedCase } from '../../src/shared/cases/case-changes.ts';
import { numberParties, WHOLE_NAMES, withNumber } from '../../src/shared/cases/namesakes.ts';
import { caseChannels } from '../../src/shared/channels/cases.ts';
import type { PageContext } from '../page/context.ts';
import { confirmIrreversible } from '../page/dialogs.ts';
import { followCase } from '../page/open-case.ts';
import { assertCaseEditable, findAfresh, saveToCase, withCase } from './case-changes.ts';
import { keyOf, PARTY_KINDS, type Party, type PartyKind } from './party-kinds.ts';

/** The requests that change one kind of party. `shown` is the party as the user has seen it. */
interface Store {
  add(caseId: number, details: Party): Promise<UpdatedCase>;
  update(caseId: number, key: string, changes: Party, shown: Party): Promise<UpdatedCase>;
  remove(caseId: number, key: string, shown: Party): Promise<UpdatedCase>;
}

/** The role attributes of controls that change people and assets. */
export const PARTY_GATE = {
  'data-qel-min-role': caseChannels.caseUpdate.access,
  'data-qel-channel': caseChannels.caseUpdate.name,
};

let context: Pick<PageContext, 'api' | 'state'>;
let stores: Readonly<Record<PartyKind, Store>>;

export const qelPartyChanges = Object.freeze({
  init(given: typeof context): void {
    context = given;
    const { api } = given;
    stores = {
      people: inRows(api.casePersonAdd, api.casePersonUpdate, api.casePersonRemove),
      assets: inRows(api.caseAssetAdd, api.caseAssetUpdate, api.caseAssetRemove),
      places: inRows(api.casePlaceAdd, api.casePlaceUpdate, api.casePlaceRemove),
      alarms: inRows(api.caseAlarmAdd, api.caseAlarmUpdate, api.caseAlarmRemove),
      vehicles: inList('vehicles'),
      orgs: inList('orgs'),
    };
  },
});

const inRows = (
  add: Store['add'],
  update: (caseId: number, id: number, changes: Party) => Promise<UpdatedCase>,
  remove: (caseId: number, id: number, shown: Party) => Promise<UpdatedCase>,
): Store => ({
  add,
  update: (caseId, key, changes, shown) => update(caseId, Number(key), { ...changes, expected: shown }),
  remove: (caseId, key, shown) => remove(caseId, Number(key), shown),
});

/** Vehicles and organisations live in two lists of the case's own record. */
function inList(list: 'vehicles' | 'orgs'): Store {
  function send(caseId: number, change: EntryChange<Party>) {
    return context.api.caseUpdate(caseId, { [list]: change });
  }
  return {
    add: (caseId, details) => send(caseId, { add: details }),
    update: (caseId, key, changes, shown) => send(caseId, { update: key, changes, expected: shown }),
    remove: (caseId, key, shown) => send(caseId, { remove: key, expected: shown }),
  };
}

/** The open case's parties of one kind, from the page's bundle. */
export const partiesOf = (kind: PartyKind): readonly Party[] =>
  (context.state.bundle?.case[kind] ?? []) as readonly object[] as readonly Party[];

export const placeOf = (kind: PartyKind, key: string): number =>
  partiesOf(kind).findIndex((party, index) => keyOf(party, index) === key);

export const findParty = (kind: PartyKind, key: string): Party | undefined =>
  partiesOf(kind)[placeOf(kind, key)];

/** What the party is called in its list: with its number, if others there bear the same name. */
export const nameInList = (kind: PartyKind, key: string, nameOf = PARTY_KINDS[kind].titleOf): string =>
  withNumber(nameOf(findParty(kind, key) ?? {}), numberParties(kind, partiesOf(kind))[placeOf(kind, key)]);

/** Returns whether the party was stored; a failure has been shown to the user. */
export const addParty = (kind: PartyKind, details: Party): Promise<boolean> =>
  save(
    kind,
    (caseId) => stores[kind].add(caseId, details),
    (rows, { id }) => [...rows, { ...details, id }],
  );

/** Members missing from `changes` keep their values. */
export const updateParty = (kind: PartyKind, key: string, changes: Party, shown: Party): Promise<boolean> =>
  save(
    kind,
    (caseId) => stores[kind].update(caseId, key, changes, shown),
    (rows, { merged }) =>
      rows.map((row) => (row.id === Number(key) ? { ...row, ...changes, ...merged } : row)),
  );

/** Asks first, with the party as it is stored now. */
export async function removeParty(kind: PartyKind, key: string): Promise<void> {
  if (!assertCaseEditable()) return;
  const isCurrent = followCase();
  const party = await findAfresh(() => findParty(kind, key));
  if (!party) return;
  // With the plate: the list may have several cars of one model.
  const name = nameInList(
    kind,
    key,
    (one) => WHOLE_NAMES[kind](one).trim() || PARTY_KINDS[kind].titleOf(one),
  );
  const belongings = party.hasPhoto ? 'notes, links and photo' : 'notes and links';
  const isSure = await confirmIrreversible(
    `Remove ${name}?`,
    `The record is removed with its ${belongings}. This cannot be undone. The audit timeline keeps what the record said.`,
    'Remove',
  );
  if (!isSure || !isCurrent()) return;
  await save(
    kind,
    (caseId) => stores[kind].remove(caseId, key, party),
    (rows) => rows.filter(({ id }) => id !== Number(key)),
  );
}

/**
 * The host returns vehicles and organisations as stored. For the other kinds `changeRows` shows the change at once, with
 * only the members that the user entered; the reload completes the row.
 */
async function save(
  kind: PartyKind,
  send: (caseId: number) => Promise<UpdatedCase>,
  changeRows: (
    rows: readonly Party[],
    answer: UpdatedCase & { readonly id?: number; readonly merged?: Party },
  ) => readonly Party[],
): Promise<boolean> {
  const saved = await saveToCase({
    action: 'Saving people and assets',
    send,
    adopt: (bundle, answer) =>
      kind === 'vehicles' || kind === 'orgs'
        ? adoptLists(bundle, answer)
        : withCase({ [kind]: changeRows(partiesOf(kind), answer) })(bundle),
  });
  return saved !== undefined;
}

/** Adopts the stored lists, with the identities that the host has assigned. */
function adoptLists(bundle: CaseBundle, stored: UpdatedCase): CaseBundle {
  const { vehicles = bundle.case.vehicles, orgs = bundle.case.orgs } = stored;
  return withCase({ vehicles, orgs })(bundle);
}
