/** What an investigator can say of two linked records, by kind. */
export const RELATIONSHIPS: Readonly<Record<string, readonly string[]>> = {
  General: ['linked to', 'associate of', 'known to', 'seen with', 'seen at', 'witness to'],
  People: [
    'family of',
    'employed by',
    'employer of',
    'member of',
    'affiliated with',
    'lives at',
    'works at',
    'frequents',
  ],
  Vehicles: ['drives', 'owns', 'passenger in', 'registered to'],
  'Assets / Property': ['possesses', 'found at', 'stored at', 'stolen from', 'contains'],
  'Alarms / Devices': [
    'detected on',
    'triggered',
    'responded to',
    'captured on',
    'accessed via',
    'tampered with',
    'bypassed',
    'disabled',
    'activated',
    'monitored by',
  ],
};

/**
 * Stands in wherever an edge has an empty label, both in the sentence and in the row of a link. It
 * repeats the first choice under General, so change both together, or the fallback would be
 * missing from the choices.
 */
export const DEFAULT_RELATIONSHIP = 'linked to';
