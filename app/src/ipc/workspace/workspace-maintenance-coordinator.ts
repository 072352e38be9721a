import { AsyncLocalStorage } from 'node:async_hooks';
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import type { PublicProcessRecord } from '../../shared/backup/workspace-activity.ts';
import { QelError } from '../../shared/errors.ts';
import { readRecord, readText } from '../../shared/values/read.ts';
import { readJson } from '../../utils/files/index.ts';
import { withMaintenanceQueuePaused } from '../../utils/maintenance-jobs.ts';
import { getPaths } from './coordination-paths.ts';
import { listActiveInstances, writeLease } from './instance-leases.ts';
import { isMaintenanceActive, maintenanceActive, releaseLock, takeLock } from './maintenance-lock.ts';
import { evaluateWorkspaceProcessRecord, sanitizeRecord } from './process-record.ts';
import { startHeartbeat } from './record-heartbeat.ts';
import { removePath } from './record-quarantine.ts';

export { evaluateWorkspaceProcessRecord };

export interface WorkspaceMaintenanceStatus {
  readonly maintenanceActive: boolean;
  readonly maintenance: PublicProcessRecord | null;
  /** Every running instance, this one included. */
  readonly activeInstances: readonly PublicProcessRecord[];
}

type RunWork = <Result>(work: () => Promise<Result>) => Promise<Result>;

interface CoordinatorOptions {
  /** Runs the work while no queued maintenance job does. */
  readonly withMaintenanceQueuePaused?: RunWork;
}

/**
 * Lets several instances share a directory, and maintenance have it alone. An instance writes its lease before it
 * looks for the lock, and maintenance takes the lock before it looks for leases: of two that start at once, at
 * least one sees the other and gives way.
 */
export class WorkspaceMaintenanceCoordinator {
  readonly #withQueuePaused: RunWork;
  /** The maintenance token of the current async context. */
  readonly #heldToken = new AsyncLocalStorage<string>();
  #lease: { readonly file: string; readonly version: string } | undefined;

  constructor({ withMaintenanceQueuePaused = (work) => work() }: CoordinatorOptions = {}) {
    this.#withQueuePaused = withMaintenanceQueuePaused;
  }

  /** Writes this process's lease. Returns a function that releases it. */
  registerInstance(dir: string, { version }: { readonly version: string }): () => void {
    const paths = getPaths(dir);
    const { dataDir } = paths;
    if (isMaintenanceActive(paths)) {
      throw maintenanceActive(
        'QEL workspace maintenance is in progress. Wait for it to finish, then start QEL again.',
        { dataDir },
      );
    }
    const lease = { file: writeLease(paths, version), version };
    if (existsSync(paths.maintenance)) {
      removePath(lease.file);
      throw maintenanceActive(
        'QEL workspace maintenance started while this instance was opening. Start QEL again after maintenance finishes.',
        { dataDir },
      );
    }
    this.#lease = lease;
    const stopHeartbeat = startHeartbeat(lease.file);
    return () => {
      stopHeartbeat();
      removePath(lease.file);
      if (this.#lease === lease) this.#lease = undefined;
    };
  }

  getStatus(dir: string): WorkspaceMaintenanceStatus {
    const paths = getPaths(dir);
    const isActive = isMaintenanceActive(paths);
    const owner = readJson(paths.maintenanceOwner);
    const evaluation = evaluateWorkspaceProcessRecord(paths.maintenanceOwner, owner);
    return {
      maintenanceActive: isActive,
      maintenance: owner ? sanitizeRecord(owner, evaluation) : null,
      activeInstances: listActiveInstances(paths),
    };
  }

  /** Throws while another's maintenance holds the lock. Without a lock it costs one `stat`. */
  assertDatabaseAccess(dir: string): void {
    const paths = getPaths(dir);
    if (!existsSync(paths.maintenance)) return;
    const owner = readRecord(readJson(paths.maintenanceOwner));
    if (this.#isHeldBy(owner) || !isMaintenanceActive(paths)) return;
    throw maintenanceActive(
      'QEL workspace maintenance is in progress. Database access is temporarily unavailable.',
      { dataDir: paths.dataDir, operation: readText(owner.operation) || null },
    );
  }

  /** Whether the caller is part of the maintenance that this record names. */
  #isHeldBy({ token }: Readonly<Record<string, unknown>>): boolean {
    const heldToken = this.#heldToken.getStore();
    return heldToken !== undefined && heldToken === token;
  }

  /** Throws while another instance is open. */
  assertAlone(dir: string): void {
    const paths = getPaths(dir);
    const others = listActiveInstances(paths, this.#lease?.file);
    if (!others.length) return;
    throw new QelError(
      'QEL_WORKSPACE_IN_USE',
      'Close QEL for every other Windows user before running database maintenance.',
      { details: { dataDir: paths.dataDir, activeInstanceCount: others.length } },
    );
  }

  /** The same at once, for someone who is about to open the database and can't await it. */
  doAlone(dir: string, operation: string, work: () => void): void {
    const paths = getPaths(dir);
    if (this.#isHeldBy(readRecord(readJson(paths.maintenanceOwner)))) {
      work();
      return;
    }
    const token = randomUUID();
    this.assertAlone(dir); // First without the lock, which would keep the others from their work at each attempt.
    try {
      takeLock(paths, { token, version: this.#lease?.version ?? '', operation });
      this.assertAlone(dir);
      work();
    } finally {
      releaseLock(paths, token);
    }
  }

  /** Runs the work while no other instance is open; meanwhile only the work itself may use the database. */
  withMaintenance<Result>(
    dir: string,
    operation: string,
    work: () => Result | Promise<Result>,
  ): Promise<Result> {
    return this.#withQueuePaused(async () => {
      const paths = getPaths(dir);
      const token = randomUUID();
      const stopHeartbeat = startHeartbeat(paths.maintenanceOwner);
      try {
        takeLock(paths, { token, version: this.#lease?.version ?? '', operation });
        this.assertAlone(dir);
        return await this.#heldToken.run(token, work);
      } finally {
        stopHeartbeat();
        releaseLock(paths, token);
      }
    });
  }
}

const workspace = new WorkspaceMaintenanceCoordinator({ withMaintenanceQueuePaused });

export const registerWorkspaceInstance = (dataDir: string, metadata: { readonly version: string }) =>
  workspace.registerInstance(dataDir, metadata);

const stops = new Set<() => Promise<unknown>>();

/** For work that keeps files of the workspace open: on Windows these could be neither moved nor replaced. */
export const stopBeforeMaintenance = (stop: () => Promise<unknown>) => void stops.add(stop);

export const withWorkspaceMaintenance = <Result>(
  dataDir: string,
  operation: string,
  work: () => Result | Promise<Result>,
) =>
  workspace.withMaintenance(dataDir, operation, async () => {
    await Promise.all([...stops].map((stop) => stop()));
    return work();
  });

export const doAloneInWorkspace = (dataDir: string, operation: string, work: () => void) =>
  workspace.doAlone(dataDir, operation, work);

export const assertWorkspaceDatabaseAccess = (dataDir: string) => workspace.assertDatabaseAccess(dataDir);

export const assertAloneInWorkspace = (dataDir: string) => workspace.assertAlone(dataDir);

export const getWorkspaceMaintenanceStatus = (dataDir: string) => workspace.getStatus(dataDir);
