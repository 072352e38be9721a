/*
 * Lists the texts that each type of custody event asks for, and turns what was typed into the
 * facts of one event. The name in a field entry is the key under which its text arrives and, for
 * most names, the key under which it is kept in the details. Custodian, notes and location are
 * treated specially, so renaming one of these fields also means changing the function.
 */
import type { CustodyEventType, CustodyFacts } from '../../src/shared/custody/custody-event.ts';

type Field = readonly [name: string, label: string, placeholder: string];

/** What the event dialog asks for each type of event. Fields of one name keep their text when the type changes. */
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
    ['officer', 'Officer / By', 'Officer name'],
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
    ['outputLocation', 'Output location', 'e.g. Evidence NAS / Folder path'],
  ],
  extraction: [
    ['itemsRemoved', 'Items extracted', 'e.g. SIM card, HDD removed'],
    ['purpose', 'Description', 'Optional details'],
  ],
  released: [
    ['custodian', 'Released to', 'Name or organisation'],
    ['purpose', 'Purpose', 'e.g. Returned to owner, court exhibit'],
    ['courtRef', 'Court / Auth ref', 'Optional'],
  ],
  disposed: [
    ['method', 'Disposal method', 'e.g. Incineration, shredding'],
    ['authorization', 'Authorization ref', 'Optional'],
    ['witnesses', 'Witnesses', 'Optional'],
  ],
  cannot_locate: [['location', 'Last known location', 'Optional']],
  located: [
    ['officer', 'Officer / By', 'Officer name'],
    ['location', 'Where found', 'Location where item was recovered'],
  ],
};

/** `typed` holds the dialog's texts by field name, and `notes`. */
export function buildCustodyFacts(
  eventType: CustodyEventType,
  typed: Readonly<Record<string, string>>,
): CustodyFacts {
  // Texts are trimmed and blank ones lose their key: ' B-12 ' becomes 'B-12', while ' ' is
  // dropped. An empty string therefore can't get past the ?? null fallbacks below.
  const filled = Object.entries(typed).flatMap(([name, text]) =>
    text.trim() ? [[name, text.trim()] as const] : [],
  );
  // Custodian and notes have facts of their own and leave the details. Location stays in them and
  // is also copied to toLocation.
  const { custodian, notes, ...others } = Object.fromEntries(filled);
  // Spreading a falsy value adds nothing, so releasedTo appears only for a release with a
  // custodian: 'Owner' gives toCustodian 'Owner' and details { releasedTo: 'Owner' }.
  const details = { ...others, ...(custodian && eventType === 'released' && { releasedTo: custodian }) };
  return {
    eventType,
    toCustodian: custodian ?? null,
    // A missing item isn't where it was seen last.
    toLocation: eventType === 'cannot_locate' ? null : (others.location ?? null),
    details: Object.keys(details).length ? details : null,
    notes: notes ?? null,
  };
}
