/*
 * Builds the evidence intake service for a test from an open database, a data folder and the
 * prompts to use. The settings resolver and the mutation service get the same database handle
 * through one callback, so they see each other's writes at once. Opening and closing that handle
 * stays with the caller.
 */
import { join } from 'node:path';
import type { QelDb } from '../../app/src/db/qel-db.ts';
import { createEvidenceIntakeService } from '../../app/src/ipc/evidence/intake/evidence-intake-service.ts';
import type { ImportPrompts } from '../../app/src/ipc/evidence/intake/import-prompts.ts';
import { createIpcMutationService } from '../../app/src/ipc/ipc-mutation-service.ts';
import { createSettingsResolver } from '../../app/src/ipc/workspace/settings-resolver.ts';
import { logFor } from '../../app/src/utils/rolling-log.ts';

/** The intake service over an open database, wired as the host wires it. */
export function importServiceOf(db: QelDb, dataDir: string, prompts: ImportPrompts) {
  const ensureDb = () => db;
  const getDefaultEvidenceRoot = () => join(dataDir, 'evidence');
  return createEvidenceIntakeService({
    dataDir,
    prompts,
    settings: createSettingsResolver({ ensureDb, getDefaultEvidenceRoot, getDataDir: () => dataDir }),
    results: createIpcMutationService({ ensureDb, logger: logFor('test') }),
  });
}
