import { readText } from '../values/read.ts';
import type { DateOrderInference } from './recon-answers.ts';
import type { DateOrder } from './recon-records.ts';

/** The order in which a log writes day, month and year; `auto` for anything but a known order. */
export function normalizeDateOrder(value: unknown): DateOrder {
  const order = readText(value).toLowerCase();
  return order === 'dmy' || order === 'mdy' || order === 'ymd' ? order : 'auto';
}

/** The order in which the dates are read: `auto` becomes what they prove, if they do. */
export const provenDateOrder = (chosen: DateOrder, inferred: DateOrderInference): DateOrder =>
  chosen === 'auto' && (inferred === 'dmy' || inferred === 'mdy') ? inferred : chosen;
