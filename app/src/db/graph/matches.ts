import type { GraphEdge } from '../../shared/graph/graph-data.ts';
import { type Connections, contactsOf } from './connections.ts';
import type { RecordRow } from './graph-records.ts';

const LABELS = { name: 'same name (possible match)', phone: 'same phone', email: 'same email' } as const;
type Contact = keyof typeof LABELS;
const CONTACTS = Object.keys(LABELS) as Contact[];

/** Larger groups are joined at one member. With all their pairs, 2,000 people at one switchboard are 2 million edges. */
const MAX_PAIRED = 20;

export const personNodeId = ({ id }: { readonly id: number }): string => `person_${id}`;

/** In one case, two people of one name are two people. */
const mayMatch = (contact: Contact, one: RecordRow, other: RecordRow): boolean =>
  one !== other && (contact !== 'name' || one.case_id !== other.case_id);

function groupByContact(people: readonly RecordRow[], contact: Contact): Map<string, RecordRow[]> {
  const groups = new Map<string, RecordRow[]>();
  for (const person of people) {
    for (const key of contactsOf(person)) {
      if (!key.startsWith(contact)) continue;
      const group = groups.get(key);
      if (group) group.push(person);
      else groups.set(key, [person]);
    }
  }
  return groups;
}

/** Those who share a name, a phone or an e-mail address with a chosen person. */
export function findMatches(
  people: readonly RecordRow[],
  isChosen: (person: RecordRow) => boolean,
): RecordRow[] {
  return CONTACTS.flatMap((contact) =>
    [...groupByContact(people, contact).values()].flatMap((group) => {
      const chosen = group.filter(isChosen);
      return group.filter((person) => chosen.some((one) => mayMatch(contact, one, person)));
    }),
  );
}

/** The edges between people who may be the same person. In a large group, a chosen person joins the others. */
export function joinMatches(
  people: readonly RecordRow[],
  isChosen: (person: RecordRow) => boolean,
  connections: Connections,
): GraphEdge[] {
  const firstIn = (contact: string) => connections.people.get(contact)?.[0] ?? 0;
  return CONTACTS.flatMap((contact) => {
    const pairs = [...groupByContact(people, contact)]
      .sort(([one], [other]) => firstIn(one) - firstIn(other))
      .flatMap(([, group]) => pairsIn(group, contact, isChosen));
    // Two people who share two numbers are joined once.
    const unique = new Map(pairs.map((pair) => [pair.map(personNodeId).join(), pair]));
    return [...unique.values()].map(([one, other]) => ({
      source: personNodeId(one),
      target: personNodeId(other),
      label: LABELS[contact],
      type: 'cross-case-match',
    }));
  });
}

type Pair = readonly [earlier: RecordRow, later: RecordRow];

function pairsIn(
  group: readonly RecordRow[],
  contact: Contact,
  isChosen: (person: RecordRow) => boolean,
): Pair[] {
  if (group.length <= MAX_PAIRED) {
    return group.flatMap((one, place) =>
      group
        .slice(place + 1)
        .filter((other) => mayMatch(contact, one, other))
        .map((other): Pair => [one, other]),
    );
  }
  const chosenFirst = [...group.filter(isChosen), ...group.filter((person) => !isChosen(person))];
  const joined = new Map<RecordRow, RecordRow>();
  for (const person of group) {
    const partner = chosenFirst.find((other) => mayMatch(contact, other, person));
    if (partner && joined.get(partner) !== person) joined.set(person, partner);
  }
  return [...joined].map(([one, other]) => (one.id < other.id ? [one, other] : [other, one]));
}
