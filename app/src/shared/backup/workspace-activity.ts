/** An instance of the application, or the owner of the maintenance lock, as its record in the workspace tells it. */
export interface PublicProcessRecord {
  readonly pid: number | null;
  readonly windowsUser: string;
  readonly version: string;
  readonly operation: string | null;
  readonly startedAt: string | null;
  readonly heartbeatAgeMs: number | null;
  readonly processState: 'alive' | 'dead' | 'indeterminate';
  readonly processIdentityState: string;
  readonly staleReason: string | null;
  readonly unreadable: boolean;
}

/** Who uses the workspace now, and what its maintenance waits for. */
export interface DatabaseMaintenanceStatus {
  readonly maintenanceActive: boolean;
  readonly maintenance: PublicProcessRecord | null;
  /** Every running instance, this one included. */
  readonly activeInstances: readonly PublicProcessRecord[];
  /** Null while no case database is open. */
  readonly packageVersionIntegrity: {
    readonly ok: boolean;
    readonly indexInstalled: boolean;
    readonly duplicateGroupCount: number;
  } | null;
  /** Also null while no case database is open. */
  readonly lastBackupAt: string | null;
  readonly retention: {
    readonly pending: boolean;
    readonly reason: string | null;
    readonly lastAttemptAt: string | null;
    readonly lastSuccessAt: string | null;
  };
}
