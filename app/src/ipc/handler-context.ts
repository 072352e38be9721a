import type { HostMaps } from '../maps/open-maps.ts';
import type { Shell } from '../shell/shell.ts';
import type { AuthDb } from './access/auth-db.ts';
import type { AttachHandlers } from './access/call.ts';
import type { SessionHooks } from './access/session-hooks.ts';
import type { IpcMutationService } from './ipc-mutation-service.ts';
import type { ExportPlanningService } from './packages/export-planning-service.ts';
import type { PdfPrinter } from './reports/pdf-printer.ts';
import type { CaseDatabase } from './workspace/case-database.ts';
import type { LongWrites } from './workspace/long-writes.ts';
import type { DamagedWorkspace } from './workspace/recovery/damaged-workspace.ts';
import type { ProvePackages, RetentionSweepService } from './workspace/retention-sweep-service.ts';
import type { SettingsResolver } from './workspace/settings-resolver.ts';
import type { createWorkspaceBootstrap } from './workspace/workspace-bootstrap.ts';

/**
 * The services that handlers share. A register function names those that it uses: `({ attach, caseDb }:
 * Pick<IpcHandlerContext, 'attach' | 'caseDb'>)`.
 */
export interface IpcHandlerContext {
  readonly attach: AttachHandlers;
  readonly shell: Shell;
  /** The shared data folder. */
  readonly dataDir: string;
  /** The user's own folder. */
  readonly localStateDir: string;
  readonly sessionHooks: SessionHooks;
  readonly caseDb: CaseDatabase;
  readonly longWrites: LongWrites;
  /** The user database, for work that copies or replaces its file. */
  readonly authDb: Pick<
    AuthDb,
    'getStoredAuthDbPath' | 'createAuthDbSnapshot' | 'closeAuthDb' | 'keepSessionAwake' | 'listUsers'
  >;
  readonly runBootstrapOnce: ReturnType<typeof createWorkspaceBootstrap>;
  readonly damagedWorkspace: DamagedWorkspace;
  readonly settings: SettingsResolver;
  readonly exportPlanning: ExportPlanningService;
  readonly results: IpcMutationService;
  readonly printer: PdfPrinter;
  readonly maps: HostMaps;
  readonly retentionSweep: RetentionSweepService;
  /** Finds out what a purge may delete outside the workspace. */
  readonly provePackages: ProvePackages;
  /**
   * Refuses every further request but the restart. After a restore the page still shows records of the replaced workspace
   * and would save its edits to those that have got the same ids.
   */
  readonly refuseUntilRestart: () => void;
  /** Ends the application as if its window had been closed. */
  readonly quit: () => void;
  /** Work to stop before the host ends. All of it is stopped side by side, while the databases are still open. */
  readonly beforeQuit: (stop: () => Promise<unknown>) => void;
}
