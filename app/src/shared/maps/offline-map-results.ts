import type { InstalledMap, OfflineMapConfiguration } from './offline-map-configuration.ts';

/** What may be told of a package, on the page and in audit rows. */
export interface MapPackageIdentity {
  /** SHA-256 of the package's signed manifest. */
  readonly digest: string;
  readonly keyId?: string;
  readonly id?: string;
  readonly version?: string;
  readonly dataDate?: string;
  readonly generation?: number;
}

/** What a change of the offline maps has committed, also when it failed afterwards. */
export interface MapChange {
  /** Null if the mode was unknown before. */
  readonly previousEnabled?: boolean | null;
  readonly enabled?: boolean;
  readonly requestedEnabled?: boolean;
  readonly modeKnown?: boolean;
  readonly previousDigest?: string | null;
  readonly digest?: string | null;
  readonly acceptedDigest?: string | null;
  readonly generation?: number;
  readonly preservedGeneration?: number;
}

/** A failure as the page sees it: `error` is a whole sentence. */
export interface OfflineMapFailure {
  readonly code: string;
  readonly stage: string;
  readonly error: string;
  readonly packageIdentity?: MapPackageIdentity;
  readonly change?: MapChange;
}

export interface OfflineMapStatus extends Partial<OfflineMapFailure> {
  readonly ok: boolean;
  /** Whether offline maps are chosen. Also true while the choice is unknown. */
  readonly enabled: boolean;
  /** Whether a verified package is installed. */
  readonly ready: boolean;
  readonly busy: boolean;
  /** The choice or the record of the installed package can't be read: an administrator has to reset them. */
  readonly recoveryNeeded?: boolean;
  /** Bytes of the package that is being loaded. */
  readonly progress?: { readonly done: number; readonly total: number } | null;
  readonly cleanupWarning?: string | null;
  readonly digest?: string | null;
  readonly installationId?: string | null;
  readonly map?: (InstalledMap & { readonly size: number }) | null;
}

/** The answer of a channel that changes the offline maps. */
export interface OfflineMapActionResult extends Partial<Omit<OfflineMapStatus, 'ok'>> {
  readonly ok: boolean;
  readonly outcome?:
    | 'completed'
    | 'changed'
    | 'changed_unavailable'
    | 'rejected'
    | 'changed_audit_failed'
    | 'rejected_audit_failed';
  /** Something was changed, but the action could not finish. */
  readonly partial?: boolean;
  readonly reason?:
    | 'publisher_signature'
    | 'content_integrity'
    | 'import_rejected'
    | 'completion_audit_failed';
  readonly configuration?: OfflineMapConfiguration;
  /** The user closed the dialog or cancelled the load. */
  readonly cancelled?: true;
}
