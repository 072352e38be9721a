import type { QelDb } from '../../db/qel-db.ts';
import { QelError } from '../../shared/errors.ts';
import {
  assertFileJobAuthority,
  getFileJobAuthority,
  revalidateFileJobAuthority,
  throwIfAborted,
} from '../../utils/files/index.ts';
import type { Call, IpcAuthContext } from '../access/call.ts';
import type { CaseDatabase } from '../workspace/case-database.ts';
import type { DestinationContext } from './export-destination-policy.ts';

/** The members of the handler context that an export needs. */
export interface ExportContext extends DestinationContext {
  readonly caseDb: Pick<CaseDatabase, 'ensureDb' | 'getDbRef'>;
}

/** The checks that captures and publications repeat. Spread an `ExportGuard` into their requests. */
export interface ExportChecks {
  readonly signal?: AbortSignal | undefined;
  /** Runs after every await. */
  readonly revalidate: () => Promise<unknown>;
  /** Runs right before every irreversible step, so it must be synchronous. */
  readonly assertCurrent: () => unknown;
}

/** Binds an export to the window, user, database and evidence root that it began with. */
export interface ExportGuard extends ExportChecks {
  readonly db: QelDb;
  readonly dataDir: string;
  readonly evidenceRoot: string;
  /** Aborted when the window closes, crashes or loads another document. */
  readonly signal: AbortSignal;
  /** Returns the fresh authorization, whose actor goes into the audit row. */
  readonly assertCurrent: () => IpcAuthContext;
  readonly revalidate: () => Promise<IpcAuthContext>;
  /** Returns a guard that also runs this synchronous check, such as "the case's rows are unchanged". */
  readonly withCheck: (check: () => unknown) => ExportGuard;
  /** Cancels the export when this signal aborts, too. */
  readonly cancelOn: (signal: AbortSignal) => void;
}

const workspaceChanged = (): Error =>
  new QelError('QEL_EXPORT_CONTEXT_CHANGED', 'The workspace changed during export. Reload and try again.');

/** Runs an export under a guard. `changed` makes the error for a changed user, database or evidence root. */
export async function guardExport<Answer>(
  { caseDb, dataDir, settings }: Omit<ExportContext, 'shell'>,
  call: Call,
  work: (guard: ExportGuard) => Promise<Answer>,
  changed: () => Error = workspaceChanged,
): Promise<Answer> {
  const db = caseDb.ensureDb();
  const evidenceRoot = settings.getConfiguredEvidenceRoot();
  const role = call.session?.role;
  const controller = new AbortController();
  const { signal } = controller;

  function assertSameRequest(): IpcAuthContext {
    throwIfAborted(signal, 'The export was canceled.');
    const fresh = call.assertCurrent();
    const isSame =
      fresh.actor === call.actor &&
      fresh.session?.role === role &&
      caseDb.getDbRef() === db &&
      settings.getConfiguredEvidenceRoot() === evidenceRoot;
    if (!isSame) throw changed();
    return fresh;
  }

  const guardWith = (assertCurrent: () => IpcAuthContext): ExportGuard => ({
    db,
    dataDir,
    evidenceRoot,
    signal,
    assertCurrent,
    revalidate: () => call.revalidate().then(assertCurrent),
    withCheck: (check) =>
      guardWith(() => {
        const fresh = assertCurrent();
        runSynchronousCheck(check);
        return fresh;
      }),
    cancelOn(other) {
      if (other.aborted) controller.abort(other.reason);
      else other.addEventListener('abort', () => controller.abort(other.reason), { once: true });
    },
  });

  const subscriptions = (['closed', 'crashed', 'navigating'] as const).map((notice) =>
    call.request.window.on(notice, () => controller.abort()),
  );
  try {
    return await work(guardWith(assertSameRequest));
  } finally {
    for (const unsubscribe of subscriptions) unsubscribe();
  }
}

/** Joins a caller's checks with the authority that the request has now. */
export function bindPublicationChecks(checks: ExportChecks, cancelMessage: string) {
  const authority = getFileJobAuthority();
  function assertAuthority(): void {
    assertFileJobAuthority(authority);
    runSynchronousCheck(checks.assertCurrent);
  }
  function assertMayContinue(): void {
    throwIfAborted(checks.signal, cancelMessage);
    assertAuthority();
  }
  async function refresh(): Promise<void> {
    await revalidateFileJobAuthority(authority);
    await checks.revalidate();
    assertAuthority();
  }
  return { assertAuthority, assertMayContinue, refresh };
}

/** TypeScript accepts an async function as a check, but its refusal would come after the step it protects. */
export function runSynchronousCheck(
  check: () => unknown,
  refusal = 'Export association assertions must complete synchronously.',
): void {
  const answer = check();
  if (!(answer instanceof Promise)) return;
  answer.catch(() => {});
  throw new TypeError(refusal);
}
