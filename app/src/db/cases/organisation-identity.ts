import { unsavedOrganisationId } from '../../shared/cases/namesakes.ts';
import { contentOf, createIdentities, identityOf, isEmbeddedRecord } from './embedded-records.ts';

export interface AssignedOrganisations {
  readonly values: readonly unknown[];
  /** The identities of the stored organisations in their order, including newly assigned ones. */
  readonly storedIds: readonly string[];
  readonly removedIds: readonly string[];
}

/** Organisations of old cases have no identity yet. Returns the stored ones with those that their next save gives them. */
export function identifyOrganisations(stored: readonly unknown[]): readonly unknown[] {
  const ids = identitiesOf(stored, createIdentities('organization', stored.map(identityOf)));
  return stored.map((entry, place) =>
    isEmbeddedRecord(entry) ? { ...entry, _qelEntityId: ids[place] } : entry,
  );
}

function identitiesOf(stored: readonly unknown[], newId: () => string): readonly string[] {
  const ids = new Set<string>();
  for (const [place, entry] of stored.entries()) {
    const own = identityOf(entry) || unsavedOrganisationId(place);
    ids.add(ids.has(own) ? newId() : own);
  }
  return [...ids];
}

const contentIfRecord = (entry: unknown) => (isEmbeddedRecord(entry) ? contentOf(entry) : undefined);

/** Matches each submitted organisation to a stored one, so that it keeps its links. */
export function assignOrganisationIdentities(
  submitted: readonly unknown[],
  stored: readonly unknown[],
): AssignedOrganisations {
  const newId = createIdentities('organization', [...stored, ...submitted].map(identityOf));
  const storedIds = identitiesOf(stored, newId);
  const free = new Set(storedIds);
  const contents = stored.map(contentIfRecord);
  const take = (isIt: (position: number) => boolean): string | undefined => {
    const id = storedIds.find((candidate, position) => free.has(candidate) && isIt(position));
    if (id) free.delete(id);
    return id;
  };

  // Each rule runs over the whole list before the next, so that a new entry can't take a later entry's identity.
  const ids = submitted.map((entry) => take((position) => storedIds[position] === identityOf(entry)));
  const recognise = (rule: (entry: unknown, position: number) => string | undefined) => {
    for (const [position, entry] of submitted.entries()) {
      if (isEmbeddedRecord(entry)) ids[position] ??= rule(entry, position);
    }
  };
  recognise((entry) => {
    const content = contentIfRecord(entry);
    return take((position) => contents[position] === content);
  });
  recognise((entry) => {
    const own = identityOf(entry);
    return own && !ids.includes(own) ? own : undefined;
  });
  recognise((_, place) => take((position) => position === place) ?? newId());

  const values = submitted.map((entry, position) =>
    isEmbeddedRecord(entry) ? { ...entry, _qelEntityId: ids[position] } : entry,
  );
  return { values, storedIds, removedIds: [...free] };
}
