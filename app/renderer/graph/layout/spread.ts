import { NODE_HEIGHT, NODE_WIDTH } from '../../../src/shared/graph/captions.ts';
import { type Network, type NetworkNode, WORLD_CENTRE } from '../network.ts';
import { ownerOf, placeContacts } from './contacts.ts';
import { moveTo } from './rings.ts';

/** The canvas and the paper are wider than high. */
const STRETCH = Math.sqrt(1.7);

/**
 * Spreads the records of a case evenly around it, each in the direction in which it stands, with its contacts beside it.
 * The simulation crowds those of a large case in the middle, where their names have no room.
 */
export function spreadEvenly(network: Network, home: NetworkNode): void {
  const { nodes } = network;
  const distanceOf = ({ x, y }: NetworkNode) => Math.hypot(x - home.x, y - home.y);
  const contacts = Map.groupBy(nodes, (node) => ownerOf(network, node));
  const records = (contacts.get(undefined) ?? []).filter((node) => node !== home);
  let taken = 1;
  for (const node of records.sort((one, other) => distanceOf(one) - distanceOf(other))) {
    const angle = Math.atan2(node.y - home.y, node.x - home.x);
    const distance = Math.sqrt((taken * NODE_WIDTH * NODE_HEIGHT) / Math.PI);
    moveTo(node, Math.cos(angle) * distance, Math.sin(angle) * distance);
    const own = contacts.get(node) ?? [];
    for (const contact of own) moveTo(contact, Number.NaN, Number.NaN);
    taken += 1 + own.length;
  }
  moveTo(home, WORLD_CENTRE.x, WORLD_CENTRE.y);
  placeContacts(network, nodes);
  for (const node of nodes) moveTo(node, node.x * STRETCH, node.y / STRETCH);
}
