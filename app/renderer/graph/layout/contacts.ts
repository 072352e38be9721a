import { type Network, type NetworkNode, settlesAtOnce } from '../network.ts';
import { isPlaced, moveTo, UPWARDS } from './rings.ts';

/** How much further out than its owner a phone or an e-mail address stands. */
const FURTHER_OUT = 150;
/** In a network whose rings stay as they are: between two of them. */
const BETWEEN_RINGS = 70;
/** Between the contacts of one person, as seen from them. */
const FAN = 0.6;

/** The first person who has the phone or the e-mail address; other records have no owner. */
export const ownerOf = ({ edgesAt }: Network, node: NetworkNode): NetworkNode | undefined =>
  node.type === 'phone' || node.type === 'email'
    ? edgesAt.get(node)?.find(({ type }) => type === 'person-phone' || type === 'person-email')?.source
    : undefined;

/** Places phones and e-mail addresses behind their owners, as seen from the case: no other record stands between. */
export function placeContacts(network: Network, nodes: readonly NetworkNode[]): void {
  const byOwner = Map.groupBy(
    nodes.filter((node) => !isPlaced(node)),
    (node) => ownerOf(network, node),
  );
  const distance = settlesAtOnce(network) ? FURTHER_OUT : BETWEEN_RINGS;
  for (const [owner, contacts] of byOwner) {
    if (!owner) continue;
    const [across, down] = [owner.x - owner.home.x, owner.y - owner.home.y];
    const outwards = Math.hypot(across, down) < 1 ? UPWARDS : Math.atan2(down, across);
    contacts.forEach((contact, index) => {
      // In the middle, then to both sides in turn.
      const angle = outwards + FAN * Math.ceil(index / 2) * (index % 2 ? 1 : -1);
      moveTo(contact, owner.x + Math.cos(angle) * distance, owner.y + Math.sin(angle) * distance);
    });
  }
}
