/**
 * Lists the default case types as a readonly tuple of literal texts.
 */
export const DEFAULT_CASE_TYPES = [
  'Physical Security',
  'Data Breach',
  'Fraud',
  'HR / Conduct',
  'Cyber Security',
  'Break and Enter',
  'Health and Safety',
  'Near Miss',
  'Tailgating',
  'False Alarm',
  'Other',
] as const;
