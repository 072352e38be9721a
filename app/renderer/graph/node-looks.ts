/*
 * Holds the fixed appearance of each node type and works out the colour of a single node. A
 * person's colour comes from the role where a rule matches, and otherwise from the table, like
 * that of the other types. `buildNetwork` copies colour and radius into its nodes, so a changed
 * role shows only once the network is built again.
 */
import type { GraphNode, GraphNodeType } from '../../src/shared/graph/graph-data.ts';
import { readText } from '../../src/shared/values/read.ts';

interface Look {
  readonly label: string;
  /** On the filter's button; statements have none and are always shown. */
  readonly plural?: string;
  readonly color: string;
  /**
   * The smallest is 10. Parallel edges are drawn up to 8 beside the line between two centres, so a
   * radius below 8 would let the outer ones end in the open.
   */
  readonly radius: number;
  /** The alarm's is the bell of the icon font. */
  readonly letter: string;
  readonly icon: string;
  /** How strongly the simulation draws it home. */
  readonly weight: number;
}

/**
 * The `Record` type demands an entry for each type, and `buildNetwork` relies on it: it reads the
 * radius without a check. Letters needn't be unique, as assets and statements share one.
 */
export const LOOKS: Readonly<Record<GraphNodeType, Look>> = {
  case: {
    label: 'Case',
    plural: 'Cases',
    color: '#3b82f6',
    radius: 20,
    letter: 'C',
    icon: 'folder',
    weight: 3,
  },
  person: {
    label: 'Person',
    plural: 'People',
    color: '#8b5cf6',
    radius: 16,
    letter: 'P',
    icon: 'user',
    weight: 2,
  },
  vehicle: {
    label: 'Vehicle',
    plural: 'Vehicles',
    color: '#f97316',
    radius: 15,
    letter: 'V',
    icon: 'car-side',
    weight: 1.5,
  },
  organization: {
    label: 'Organization',
    plural: 'Orgs',
    color: '#14b8a6',
    radius: 14,
    letter: 'O',
    icon: 'building',
    weight: 1.5,
  },
  address: {
    label: 'Address',
    plural: 'Addresses',
    color: '#22c55e',
    radius: 13,
    letter: 'A',
    icon: 'location-dot',
    weight: 1,
  },
  asset: {
    label: 'Asset',
    plural: 'Assets',
    color: '#eab308',
    radius: 12,
    letter: 'S',
    icon: 'box',
    weight: 0.8,
  },
  alarm: {
    label: 'Alarm',
    plural: 'Alarms',
    color: '#f43f5e',
    radius: 13,
    letter: '\uf0f3',
    icon: 'bell',
    weight: 1,
  },
  file: {
    label: 'File',
    plural: 'Files',
    color: '#0ea5e9',
    radius: 11,
    letter: 'F',
    icon: 'file-lines',
    weight: 0.7,
  },
  evidence: {
    label: 'Evidence',
    plural: 'Evidence',
    color: '#f59e0b',
    radius: 12,
    letter: 'E',
    icon: 'box-archive',
    weight: 0.95,
  },
  statement: { label: 'Statement', color: '#2dd4bf', radius: 12, letter: 'S', icon: 'comment', weight: 0.9 },
  tag: { label: 'Tag', plural: 'Tags', color: '#d946ef', radius: 10, letter: 'T', icon: 'tag', weight: 0.6 },
  phone: {
    label: 'Phone',
    plural: 'Phones',
    color: '#ec4899',
    radius: 10,
    letter: '#',
    icon: 'phone',
    weight: 0.6,
  },
  email: {
    label: 'Email',
    plural: 'Emails',
    color: '#06b6d4',
    radius: 10,
    letter: '@',
    icon: 'envelope',
    weight: 0.6,
  },
};

/** The first rule whose words occur in a person's role gives the colour. */
const ROLE_COLORS: readonly (readonly [role: RegExp, color: string])[] = [
  [/suspect|subject|person of interest|\bpoi\b/, '#ef4444'],
  [/offender|perpetrator|defendant/, '#dc2626'],
  [/witness/, '#f59e0b'],
  [/victim|complainant|claimant/, '#f97316'],
  [/informant|source|tipster/, '#a78bfa'],
  [/investigator|officer|agent|detective/, '#60a5fa'],
  [/supervisor|manager|director|lead/, '#38bdf8'],
  [/lawyer|attorney|counsel|legal/, '#818cf8'],
  [/expert|analyst|forensic|examiner/, '#34d399'],
  [/contact|associate|related/, '#94a3b8'],
  [/contractor|consultant|vendor/, '#0ea5e9'],
  [/employee|staff|worker/, '#64748b'],
  [/visitor|guest/, '#22c55e'],
  [/owner|proprietor|operator/, '#fbbf24'],
];

export function colorOf({ type, data }: Pick<GraphNode, 'type' | 'data'>): string {
  // The patterns are in lower case and have no `i` flag, so the role must be lowered first.
  const role = type === 'person' && readText(data.role).toLowerCase();
  // Order decides when several rules match: "Officer, witness" gets #f59e0b, since the witness
  // rule stands before the officer one. A role without a match falls back to the person's #8b5cf6.
  // Keep the `g` flag off the patterns, or `test` would carry its position over from one node to
  // the next.
  return (role && ROLE_COLORS.find(([words]) => words.test(role))?.[1]) || LOOKS[type].color;
}
