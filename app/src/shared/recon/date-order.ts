import { readText } from '../values/read.ts';
import type { DateOrder } from './recon-records.ts';

/** The order in which a log writes day and month; `auto` for anything but a known order. */
export function normalizeDateOrder(value: unknown): DateOrder {
  const order = readText(value).toLowerCase();
  return order === 'dmy' || order === 'mdy' ? order : 'auto';
}
