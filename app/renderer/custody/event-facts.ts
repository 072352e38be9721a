import type {
  CustodyEventType,
  CustodyFacts,
  CustodyStateEntry,
} from '../../src/shared/custody/custody-event.ts';

type Field = readonly [name: string, label: string, placeholder: string];

/** What the event dialog asks for each type of event. */
export const EVENT_FIELDS: Readonly<Record<CustodyEventType, readonly Field[]>> = {
  received: [
    ['officer', 'Officer / By', 'Officer name'],
    ['location', 'Location / Where seized', 'e.g. Front seat, Vehicle X'],
    ['condition', 'Condition', 'e.g. Good / Screen cracked'],
  ],
  transfer: [
    ['custodian', 'Transfer to', 'Name of receiving officer/unit'],
    ['purpose', 'Purpose', 'e.g. Lab analysis, court'],
    ['reference', 'Reference no.', 'Optional'],
  ],
  move: [
    ['location', 'To location', 'e.g. Locker B-12, Evidence Room 2'],
    ['purpose', 'Reason', 'e.g. Re-shelving, secure storage'],
  ],
  examination: [
    ['purpose', 'Purpose', 'e.g. Visual inspection, fingerprinting'],
    ['tools', 'Tools / Equipment', 'Optional'],
  ],
  imaging: [
    ['tool', 'Imaging tool', 'e.g. Cellebrite UFED 7.x'],
    ['version', 'Version', 'Optional'],
    ['location', 'Output location', 'e.g. Evidence NAS / Folder path'],
  ],
  extraction: [
    ['itemsRemoved', 'Items extracted', 'e.g. SIM card, HDD removed'],
    ['purpose', 'Description', 'Optional details'],
  ],
  released: [
    ['custodian', 'Released to', 'Name or organisation'],
    ['purpose', 'Purpose', 'e.g. Returned to owner, court exhibit'],
    ['reference', 'Court / Auth ref', 'Optional'],
  ],
  disposed: [
    ['method', 'Disposal method', 'e.g. Incineration, shredding'],
    ['reference', 'Authorization ref', 'Optional'],
    ['witnesses', 'Witnesses', 'Optional'],
  ],
  cannot_locate: [['location', 'Last known location', 'Optional']],
  located: [['location', 'Where found', 'Location where item was recovered']],
};

/** The states in which someone outside holds the item. */
const HANDED_OUT = ['checked_out', 'in_lab', 'released'];

/** `typed` holds the dialog's texts by field name, and `notes`. `prior` is the item's state before the event, if any. */
export function buildCustodyFacts(
  eventType: CustodyEventType,
  typed: Readonly<Record<string, string>>,
  prior?: Pick<CustodyStateEntry, 'resultingState' | 'toCustodian'>,
): CustodyFacts {
  const filled = Object.entries(typed).flatMap(([name, text]) =>
    text.trim() ? [[name, text.trim()] as const] : [],
  );
  const { custodian, location, reference, notes, ...others } = Object.fromEntries(filled);
  // For imaging, the location is where the image was written; the item itself has not moved.
  const isImaging = eventType === 'imaging';
  const details = {
    ...others,
    ...(location && { [isImaging ? 'outputLocation' : 'location']: location }),
    ...(custodian && eventType === 'released' && { releasedTo: custodian }),
    ...(reference && { reference, courtRef: reference, authorization: reference }),
  };
  // Without a custodian the host keeps the previous one, so the item would stand "In Custody" with the laboratory, or
  // takes the user who types, who may not be the officer that has received it.
  const isTakenOver = !prior?.toCustodian || HANDED_OUT.includes(prior.resultingState);
  const receivedBy = eventType === 'received' && isTakenOver ? others.officer : undefined;
  return {
    eventType,
    toCustodian: custodian ?? receivedBy ?? null,
    toLocation: isImaging ? null : (location ?? null),
    details: Object.keys(details).length ? details : null,
    notes: notes ?? null,
  };
}
