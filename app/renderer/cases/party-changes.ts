import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import type { UpdatedCase } from '../../src/shared/cases/case-changes.ts';
import { caseChannels } from '../../src/shared/channels/cases.ts';
import type { PageContext } from '../page/context.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { saveToCase, withCase } from './case-changes.ts';
import { keyOf, type Party, type PartyKind } from './party-kinds.ts';

/** How the host stores one kind. */
interface Store {
  add(caseId: number, details: Party): Promise<UpdatedCase>;
  update(caseId: number, key: string, details: Party): Promise<UpdatedCase>;
  remove(caseId: number, key: string): Promise<UpdatedCase>;
}

/** For the controls that change people and assets. */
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
  update: (caseId: number, id: number, details: Party) => Promise<UpdatedCase>,
  remove: (caseId: number, id: number) => Promise<UpdatedCase>,
): Store => ({
  add,
  update: (caseId, key, details) => update(caseId, Number(key), details),
  remove: (caseId, key) => remove(caseId, Number(key)),
});

/** These are stored as a whole. The revision makes the host refuse a list that lacks what others have changed. */
function inList(kind: 'vehicles' | 'orgs'): Store {
  function save(caseId: number, list: readonly Party[], removedVehicleIds: readonly string[] = []) {
    const { vehiclesRevision, orgsRevision } = (context.state.bundle as CaseBundle).case;
    return context.api.caseUpdate(
      caseId,
      kind === 'vehicles'
        ? { vehicles: list, removedVehicleIds, expectedVehiclesRevision: vehiclesRevision }
        : { orgs: list, expectedOrgsRevision: orgsRevision },
    );
  }
  return {
    add: (caseId, details) => save(caseId, [...partiesOf(kind), details]),
    update: (caseId, key, details) =>
      save(
        caseId,
        partiesOf(kind).map((one, place) => (keyOf(one, place) === key ? { ...one, ...details } : one)),
      ),
    remove: (caseId, key) =>
      save(
        caseId,
        partiesOf(kind).filter((one, place) => keyOf(one, place) !== key),
        [key],
      ),
  };
}

/** Those of the open case, as the page has them. */
export const partiesOf = (kind: PartyKind): readonly Party[] =>
  (context.state.bundle?.case[kind] ?? []) as readonly object[] as readonly Party[];

export const findParty = (kind: PartyKind, key: string): Party | undefined =>
  partiesOf(kind).find((party, place) => keyOf(party, place) === key);

/** Answers whether it is stored; if it isn't, the user knows why. */
export const addParty = (kind: PartyKind, details: Party): Promise<boolean> =>
  save((caseId) => stores[kind].add(caseId, details));

/** Members that are left out stay as they are. */
export const updateParty = (kind: PartyKind, key: string, details: Party): Promise<boolean> =>
  save((caseId) => stores[kind].update(caseId, key, details));

export const removeParty = (kind: PartyKind, key: string): Promise<boolean> =>
  save((caseId) => stores[kind].remove(caseId, key));

async function save(send: (caseId: number) => Promise<UpdatedCase>): Promise<boolean> {
  const saved = await saveToCase({
    action: 'Saving people and assets',
    send: (caseId) => send(caseId).catch(refuseInWords),
    adopt: adoptLists,
  });
  return saved !== undefined;
}

/** So that the next change of a list builds on what is now stored. */
function adoptLists(bundle: CaseBundle, stored: UpdatedCase): CaseBundle {
  const { case: before } = bundle;
  const {
    vehicles = before.vehicles,
    vehiclesRevision = before.vehiclesRevision,
    orgs = before.orgs,
    orgsRevision = before.orgsRevision,
  } = stored;
  return withCase({ vehicles, vehiclesRevision, orgs, orgsRevision })(bundle);
}

/** The page loads the case anew by itself; what is left to the user is to look at what has changed. */
function refuseInWords(error: unknown): never {
  const advice = 'Reopen the selected record and review its current details before saving.';
  const message = hostMessageOf(error).replace(/Reload the case before saving\.?/i, advice);
  throw new Error(message, { cause: error });
}
