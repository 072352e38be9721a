import { readText } from '../values/read.ts';

/** The priorities of a case, the highest first. */
export const PRIORITIES = [
  { code: 'CRIT', label: 'Critical' },
  { code: 'HIGH', label: 'High' },
  { code: 'MED', label: 'Medium' },
  { code: 'LOW', label: 'Low' },
] as const;

/** "Medium" for "MED"; an unknown priority is returned as it is. */
export const priorityLabel = (priority: unknown): string =>
  PRIORITIES.find(({ code }) => code === readText(priority).toUpperCase())?.label ?? readText(priority);
