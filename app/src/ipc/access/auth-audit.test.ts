/*
 * Checks that sign-in rows which arrive while the database is locked are held back and later
 * written in their order, either by the retry timer or by a direct `writeWaiting`. Maintenance is
 * played by an opener that throws, a worker's long write by `isDatabaseBusy`.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { openTestDatabase } from '../../db/test-database.ts';
import { QelError } from '../../shared/errors.ts';
import { createAuthAudit } from './auth-audit.ts';

for (const [holder, when] of [
  ['maintenance', 'a second later'],
  ['maintenance', 'before the process ends'],
  ["a worker's long write", 'a second later'],
]) {
  test(`sign-ins during ${holder} are written in order once the lock ends: ${when}`, (t) => {
    t.mock.timers.enable({ apis: ['setTimeout'] });
    const { db, unit, audit } = openTestDatabase();
    let isLocked = true;
    const { writeAuthSystemLog, writeWaiting } = createAuthAudit({
      openSystemLogDb() {
        if (isLocked && holder === 'maintenance')
          throw new QelError('QEL_WORKSPACE_MAINTENANCE_ACTIVE', 'Maintenance is running.');
        return { db, addLog: unit.addLog };
      },
      isDatabaseBusy: () => isLocked && holder !== 'maintenance',
      isCorruptDbRecoveryPending: () => false,
    });
    for (const message of ['first', 'second']) writeAuthSystemLog({ message });
    // A retry that meets the lock must write nothing, keep both rows and set the next timer, on
    // which the "a second later" cases depend.
    t.mock.timers.tick(5000);
    assert.deepEqual(audit(), []);
    isLocked = false;
    if (when === 'a second later') t.mock.timers.tick(1000);
    else writeWaiting();
    assert.deepEqual(audit(), ['first', 'second']);
  });
}
