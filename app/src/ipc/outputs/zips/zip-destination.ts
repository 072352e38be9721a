/*
 * Gives the file dialog's ZIP filter and the answer for a cancelled export.
 */
import type { CancelledExport } from '../../../shared/outputs/zip-exports.ts';

export const ZIP_FILTERS = [{ name: 'ZIP Archive', extensions: ['zip'] }];

export const CANCELLED: CancelledExport = { ok: false, canceled: true, reason: 'cancelled' };
