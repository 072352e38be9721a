import type { CaseBundle } from '../../src/shared/cases/case-bundle.ts';
import type { UpdatedCase } from '../../src/shared/cases/case-changes.ts';
import { caseChannels } from '../../src/shared/channels/cases.ts';
import type { PageContext } from '../page/context.ts';
import { hostMessageOf } from '../page/host-message.ts';
import { saveToCase, withCase } from './case-changes.ts';
import { keyOf, type Party, type PartyKind } from './party-kinds.ts';

/** The requests that change one kind of party. */
interface Store {
  add(caseId: number, details: Party): Promise<UpdatedCase>;
  update(caseId: number, key: string, details: Party): Promise<UpdatedCase>;
  remove(caseId: number, key: string): Promise<UpdatedCase>;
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
  update: (caseId: number, id: number, details: Party) => Promise<UpdatedCase>,
  remove: (caseId: number, id: number) => Promise<UpdatedCase>,
): Store => ({
  add,
  update: (caseId, key, details) => update(caseId, Number(key), details),
  remove: (caseId, key) => remove(caseId, Number(key)),
});

/** Vehicles and organisations are saved as whole lists. With the revision, the host refuses an outdated list. */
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
        partiesOf(kind).map((one, index) => (keyOf(one, index) === key ? { ...one, ...details } : one)),
      ),
    remove: (caseId, key) =>
      save(
        caseId,
        partiesOf(kind).filter((one, index) => keyOf(one, index) !== key),
        [key],
      ),
  };
}

/** The open case's parties of one kind, from the page's bundle. */
export const partiesOf = (kind: PartyKind): readonly Party[] =>
  (context.state.bundle?.case[kind] ?? []) as readonly object[] as readonly Party[];

export const findParty = (kind: PartyKind, key: string): Party | undefined =>
  partiesOf(kind).find((party, index) => keyOf(party, index) === key);

/** Returns whether the party was stored; a failure has been shown to the user. */
export const addParty = (kind: PartyKind, details: Party): Promise<boolean> =>
  save(
    kind,
    (caseId) => stores[kind].add(caseId, details),
    (rows, { id }) => [...rows, { ...details, id }],
  );

/** Members missing from `details` keep their values. */
export const updateParty = (kind: PartyKind, key: string, details: Party): Promise<boolean> =>
  save(
    kind,
    (caseId) => stores[kind].update(caseId, key, details),
    (rows) => rows.map((row) => (row.id === Number(key) ? { ...row, ...details } : row)),
  );

export const removeParty = (kind: PartyKind, key: string): Promise<boolean> =>
  save(
    kind,
    (caseId) => stores[kind].remove(caseId, key),
    (rows) => rows.filter(({ id }) => id !== Number(key)),
  );

/**
 * The host returns vehicles and organisations as stored. For the other kinds `changeRows` shows the change at once, with
 * only the members that the user entered; the reload completes the row.
 */
async function save(
  kind: PartyKind,
  send: (caseId: number) => Promise<UpdatedCase>,
  changeRows: (rows: readonly Party[], answer: UpdatedCase & { readonly id?: number }) => readonly Party[],
): Promise<boolean> {
  const saved = await saveToCase({
    action: 'Saving people and assets',
    send: (caseId) => send(caseId).catch(throwWithAdvice),
    adopt: (bundle, answer) =>
      kind === 'vehicles' || kind === 'orgs'
        ? adoptLists(bundle, answer)
        : withCase({ [kind]: changeRows(partiesOf(kind), answer) })(bundle),
  });
  return saved !== undefined;
}

/** Adopts the stored lists and their revisions, which the next change must send. */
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

/** Replaces the host's advice to reload, since the page reloads the case by itself. */
function throwWithAdvice(error: unknown): never {
  const advice = 'Reopen the selected record and review its current details before saving.';
  const message = hostMessageOf(error).replace(/Reload the case before saving\.?/i, advice);
  throw new Error(message, { cause: error });
}
