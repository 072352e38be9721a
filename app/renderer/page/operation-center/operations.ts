/*
 * Holds the state of all operations in a map and hands a fresh snapshot to `draw` after each
 * change. Callers begin an operation and use its id to report steps and the outcome; events from
 * the host's file jobs take the same path, and open an operation of their own if none claims the
 * job. Changes pass through `change` or end in `update`, which settles the selection and the
 * refresh timer before drawing. Finished operations are removed by count and age, except those
 * that the user has yet to see. Three timers refresh the elapsed time, collapse an idle drawer and
 * remove what has expired.
 */
import type { FileJobProgressEvent } from '../../../src/shared/channels/events.ts';
import { FILE_JOB_WORDS } from '../../../src/shared/file-job-words.ts';
import { showHiddenControls } from '../../../src/shared/reports/html.ts';
import { readText } from '../../../src/shared/values/read.ts';
import type { EndedWork } from '../../../src/shared/workstream/ended-work.ts';
import { hostMessageOf } from '../host-message.ts';
import { labelForFileJob, percentOfFileJob } from './file-job-label.ts';
import {
  newOperation,
  type Operation,
  type OperationOptions,
  type OperationPatch,
  type OperationResult,
  patchOperation,
} from './operation.ts';

/**
 * Counts only outcomes that have been seen; running and unseen operations take no place.
 */
const MAX_RETAINED_FINISHED = 3;
const FINISHED_RETENTION_MS = 20_000;
const ERROR_RETENTION_MS = 120_000;
const AUTO_COLLAPSE_MS = 3000;
const QUIET_MS = 2000;
const REFRESH_MS = 1000;
/**
 * The least wait before the next pruning, also when an expiry is already due.
 */
const SHORTEST_PRUNE_MS = 50;
/** Work that has run for so long isn't cancelled without a question. */
const LONG_WORK_MS = 60_000;

export interface ShownOperations {
  /** In the order in which they were begun. */
  readonly operations: readonly Operation[];
  /**
   * The same object as in `operations`, because the drawer finds its row by identity. Undefined
   * only when nothing is shown.
   */
  readonly selected: Operation | undefined;
  readonly isOpen: boolean;
}

interface Surroundings {
  readonly draw: (shown: ShownOperations) => void;
  /** Whether a user is signed in. While nobody is, nothing is shown, and outcomes wait for the user's return. */
  readonly isWatched: () => boolean;
  readonly cancelFileJob: (jobId: string) => Promise<{ readonly ok: boolean }>;
  readonly confirmCancel: (operation: Operation) => Promise<boolean>;
}

/**
 * An outcome must name its status and text; further fields overwrite those of the operation.
 */
type Outcome = Pick<Operation, 'status' | 'currentStep'> & Partial<Operation>;

/**
 * Tracks each operation from its start until its outcome has been shown. Calls with an unknown id (row closed,
 * session ended) are ignored.
 */
export function createOperations({ draw, isWatched, cancelFileJob, confirmCancel }: Surroundings) {
  // A Map keeps the place of a key that is set again, so changes don't disturb the order of
  // beginning.
  const operations = new Map<string, Operation>();
  let selectedId: string | undefined;
  let isOpen = true;
  let refreshTimer: ReturnType<typeof setInterval> | undefined;
  let collapseTimer: ReturnType<typeof setTimeout> | undefined;
  let pruneTimer: ReturnType<typeof setTimeout> | undefined;

  const all = (): readonly Operation[] => [...operations.values()];
  const visible = (): readonly Operation[] => all().filter(({ isVisible }) => isVisible && isWatched());

  function update(): void {
    const shown = visible().map(withVisibleControls);
    // A selection that is gone falls back to the operation begun last. While nobody is signed in
    // the list is empty, which clears the selection too.
    const selected = shown.find(({ id }) => id === selectedId) ?? shown.at(-1);
    selectedId = selected?.id;
    if (shown.some(({ status }) => status === 'active')) {
      // `??=` keeps a single interval, although `update` runs on each of its ticks.
      refreshTimer ??= setInterval(update, REFRESH_MS); // Refresh regularly, because the elapsed time is shown.
    } else {
      clearInterval(refreshTimer);
      refreshTimer = undefined;
    }
    draw({ operations: shown, selected, isOpen });
  }

  function change(id: string, patch: Partial<Operation>): void {
    const operation = operations.get(id);
    if (!operation) return;
    // A new object replaces the old one, so an operation that a caller read earlier doesn't show
    // later changes.
    operations.set(id, { ...operation, ...patch });
    update();
  }

  function setOpen(open: boolean): void {
    // Opening or closing the drawer overrules a collapse that is still pending.
    clearTimeout(collapseTimer);
    isOpen = open;
    update();
  }

  function select(id: string): void {
    selectedId = id;
    update();
  }

  function begin(options: OperationOptions = {}): string {
    const operation = newOperation(options);
    // Has to be read before the new operation is stored, which would otherwise count itself as
    // something already on show.
    const isDrawerShown = isOpen && visible().length > 0;
    operations.set(operation.id, operation);
    if (operation.isVisible) {
      selectedId = operation.id;
      // Quiet work leaves the drawer as it is: open if it already shows something, otherwise
      // closed.
      setOpen(isDrawerShown || !operation.isQuiet);
    }
    if (operation.isQuiet) {
      // Looks the operation up again, since it may have ended or been closed within the two
      // seconds.
      setTimeout(() => operations.get(operation.id)?.status === 'active' && setOpen(true), QUIET_MS);
    }
    return operation.id;
  }

  function step(id: string, patch: OperationPatch): void {
    const operation = operations.get(id);
    if (operation) change(id, patchOperation(operation, patch));
  }

  function activate(id: string, patch: OperationPatch = {}): void {
    const operation = operations.get(id);
    if (!operation) return;
    selectedId = id;
    if (!operation.isVisible) {
      // The clock starts anew, so that the time in a dialog before the work isn't counted.
      change(id, { isVisible: true, startedAt: Date.now() });
      setOpen(true);
    }
    step(id, patch);
  }

  function finish(id: string, outcome: Outcome, { action, details = [] }: OperationResult = {}): void {
    // Deferred work that ends without progress has to become visible first, or its outcome would
    // go unnoticed.
    if (operations.get(id)?.isVisible === false) activate(id);
    const isUnseen = details.length > 0 || !isWatched();
    change(id, { ...outcome, resultAction: action ?? null, details, finishedAt: Date.now(), isUnseen });
    if (outcome.status !== 'error') prune(); // A new failure doesn't evict earlier ones.
    // Comes after the pruning, so that the timer is set for what is left.
    pruneLater();
  }

  function complete(id: string, summary = '', result?: OperationResult): void {
    const currentStep = summary || 'Operation complete';
    finish(id, { status: 'success', currentStep, steps: [], percent: 100 }, result);
    collapseWhenIdle();
  }

  function fail(id: string, error?: unknown, result?: OperationResult): void {
    const currentStep = hostMessageOf(error) || 'Operation failed';
    finish(id, { status: 'error', currentStep, steps: [], percent: null }, result);
    // Quiet work may fail while the drawer is closed, and the failure has to be seen.
    if (operations.get(id)?.isQuiet) setOpen(true);
    collapseWhenIdle();
  }

  function cancel(id: string, reason = ''): void {
    // Work that was never shown is removed without a row or an outcome.
    if (operations.get(id)?.isVisible === false) operations.delete(id);
    else finish(id, { status: 'cancelled', currentStep: reason || 'Operation cancelled' });
    collapseWhenIdle();
  }

  function close(id: string): void {
    // Only the row goes; jobs are not cancelled, and later reports under this id are ignored.
    operations.delete(id);
    update();
  }

  function prune(): void {
    // The sort is stable, so reversing first puts the operation begun later ahead when finish
    // times are equal. If a failure and then a, b and c end in the same millisecond, the order is
    // c, b, a, failure, and the failure is the fourth.
    const newestFirst = all()
      .filter(({ finishedAt, isUnseen }) => finishedAt !== null && !isUnseen)
      .toReversed()
      .sort((one, other) => Number(other.finishedAt) - Number(one.finishedAt));
    const outdated = newestFirst.filter(
      (one, place) => place >= MAX_RETAINED_FINISHED || expiryOf(one) <= Date.now(),
    );
    for (const { id } of outdated) operations.delete(id);
    update();
  }

  function pruneLater(): void {
    clearTimeout(pruneTimer);
    // Running and unseen operations expire at infinity, and the minimum of an empty list is
    // infinity too. In both cases no timer is needed.
    const next = Math.min(...all().map(expiryOf));
    if (next === Number.POSITIVE_INFINITY) return;
    pruneTimer = setTimeout(
      () => {
        prune();
        pruneLater();
      },
      Math.max(next - Date.now(), SHORTEST_PRUNE_MS),
    );
  }

  /** Collapses the drawer soon after the last operation has ended, unless there is something to read. */
  function collapseWhenIdle(): void {
    clearTimeout(collapseTimer);
    // Judges only what is visible, so hidden deferred work doesn't prevent the timer.
    if (!visible().length || visible().some(needsAttention)) return;
    collapseTimer = setTimeout(() => {
      // Looks at all operations, hidden ones included: deferred work that is still active keeps
      // the drawer open for its progress.
      if (!all().some(needsAttention)) setOpen(false);
    }, AUTO_COLLAPSE_MS);
  }

  // Returns whether the operation could take the job. A job attached twice is stored once and
  // still gives true; an empty job id or an unknown operation gives false.
  function attachFileJob(id: string, jobId: string): boolean {
    const jobIds = operations.get(id)?.jobIds;
    if (!jobIds || !jobId) return false;
    if (!jobIds.includes(jobId)) change(id, { jobIds: [...jobIds, jobId] });
    return true;
  }

  function onFileJobProgress(event: FileJobProgressEvent): void {
    const operation = operationOf(event);
    if (!operation) return;
    const { id, kind, isVisible, waitsForResult } = operation;
    const currentStep = labelForFileJob(event);
    if (!isVisible) activate(id, { currentStep, percent: null });
    // Late events end here. After a timeout has failed the operation, the cancel that follows must
    // not change the outcome.
    if (operation.status !== 'active') return;
    attachFileJob(id, event.jobId);

    if (event.kind === 'progress') {
      const percent = percentOfFileJob(event);
      // Undefined is left out and keeps the last percentage, whereas null would make the progress
      // indeterminate.
      step(id, { currentStep, ...(percent !== undefined && { percent }) });
    } else if (event.kind === 'done') {
      change(id, { jobIds: operation.jobIds.filter((jobId) => jobId !== event.jobId) });
      // An operation opened for an unclaimed job has no caller to report its end, so the job's end
      // completes it.
      if (kind === 'file-job') complete(id, 'File processing complete.');
      else step(id, { percent: null }); // Its caller may still have to check and to register the files.
    } else if (waitsForResult) {
      // Reached by a cancel, an error and a timeout alike: only the caller knows what was saved,
      // so the operation stays active for its report.
      step(id, { currentStep: 'Stopping file work. Waiting for the saved result.', percent: null });
    } else if (event.kind === 'cancelled') {
      cancel(id, 'File processing cancelled.');
    } else {
      fail(id, readText(event.error) || 'File processing failed.');
    }
  }

  function operationOf({ operationId, jobId, kind, type }: FileJobProgressEvent): Operation | undefined {
    // A given id decides alone. If its row is gone, the event is dropped and no new row is opened.
    if (operationId) return operations.get(operationId);
    const operation = all().find(({ jobIds }) => jobIds.includes(jobId));
    // A cancel is reported twice, and the user may have closed the row in between.
    if (operation || !jobId || kind === 'cancelled' || !isWatched()) return operation;
    // Remembered because `begin` selects the new operation at once.
    const selectedBefore = selectedId;
    const title = type === 'pdfPrint' ? FILE_JOB_WORDS[type] : 'Processing files';
    const id = begin({ kind: 'file-job', title, quiet: true });
    if (selectedBefore) select(selectedBefore); // A job that no page action started doesn't take over the selection.
    return operations.get(id);
  }

  /** The operation stays active until its jobs, or its caller, report the end. */
  async function requestCancel(id: string): Promise<void> {
    const operation = operations.get(id);
    const isLong = operation && Date.now() - operation.startedAt >= LONG_WORK_MS;
    if (isLong && !(await confirmCancel(operation))) return;
    // Read again, because the operation may have ended or gained jobs while the question was open.
    const { status, jobIds = [] } = operations.get(id) ?? {};
    if (status !== 'active' || !jobIds.length) return;
    // Waits for each answer even if one request is rejected; a rejection counts as not accepted.
    const answers = await Promise.allSettled(jobIds.map(cancelFileJob));
    // The jobs may have ended before the answers came, and the outcome must not be overwritten.
    if (operations.get(id)?.status !== 'active') return;
    const accepted = answers.filter((answer) => answer.status === 'fulfilled' && answer.value.ok).length;
    step(id, { currentStep: cancellationText(accepted, jobIds.length) });
  }

  return {
    begin,
    beginDeferred: (options: OperationOptions = {}): string => begin({ ...options, deferred: true }),
    activate,
    step,
    attachFileJob,
    complete,
    fail,
    cancel,
    onFileJobProgress,
    requestCancel,
    select,
    close,
    setOpen,
    toggleMinimized: (id: string): void => change(id, { isMinimized: !operations.get(id)?.isMinimized }),
    runResultAction: (id: string): unknown => operations.get(id)?.resultAction?.run(),
    /** The titles of what runs now, also while nobody is signed in. */
    listActive: (): string[] =>
      all()
        .filter(isRunning)
        .map(({ title }) => title),
    /** What the user has yet to see of their work. With `endedBy`, what still runs ends for that reason. */
    listUnseen: (endedBy = ''): EndedWork[] =>
      all()
        .filter((one) => one.isUnseen || (endedBy && isRunning(one)))
        .map(({ id, title, status, currentStep, details }) => ({
          operationId: id,
          title,
          hasFailed: status !== 'success',
          ...(status === 'active'
            ? { outcome: endedBy, details: [`Last step: ${currentStep}`] }
            : { outcome: currentStep, details }),
        })),
    /** Shows what the host has kept for the user, unless this page still has it. It stays until they close it. */
    showEndedWork(work: readonly EndedWork[]): void {
      for (const { operationId, title, hasFailed, outcome, details } of work) {
        // This page still has the operation itself, so a second row would repeat it.
        if (operations.has(operationId)) continue;
        const id = begin({ kind: 'ended-work', title });
        (hasFailed ? fail : complete)(id, outcome, { details });
        // Set afterwards, because work without details that ends while the user is signed in
        // counts as seen and would expire.
        change(id, { isUnseen: true });
      }
    },
    /** Shows what went on while nobody was signed in. Its outcomes stay until the user closes them. */
    showAfterReturn(): void {
      if (all().some(({ status, isUnseen }) => status === 'active' || isUnseen)) setOpen(true);
    },
    refresh: update,
    forgetAll(): void {
      // Calls that still arrive with an old id find nothing and are ignored. The update also stops
      // the refresh interval.
      operations.clear();
      update();
    },
  };
}

/** Its texts may quote file names. */
const withVisibleControls = (operation: Operation): Operation => ({
  ...operation,
  title: showHiddenControls(operation.title),
  currentStep: showHiddenControls(operation.currentStep),
  details: operation.details.map(showHiddenControls),
});

/**
 * Deferred work that has not shown yet doesn't count as running, so it is neither listed nor
 * reported as cut off.
 */
const isRunning = ({ status, isVisible }: Operation): boolean => status === 'active' && isVisible;

const needsAttention = ({ status, isUnseen }: Operation): boolean =>
  status === 'active' || status === 'error' || isUnseen;

/**
 * A success at 5000 ms expires at 25,000, a failure at 125,000. Infinity stands for no expiry.
 */
const expiryOf = ({ status, finishedAt, isUnseen }: Operation): number =>
  finishedAt === null || isUnseen
    ? Number.POSITIVE_INFINITY
    : finishedAt + (status === 'error' ? ERROR_RETENTION_MS : FINISHED_RETENTION_MS);

function cancellationText(accepted: number, asked: number): string {
  // `requestCancel` returns early without jobs, so `asked` is at least 1 and zero accepted can't
  // pass for all. One of two gives the middle text.
  if (accepted === asked) return 'Cancellation requested. Waiting for the file worker to stop.';
  return accepted
    ? `Cancellation reached ${accepted} of ${asked} file jobs. Remaining work is still active.`
    : 'Cancellation could not be confirmed. The file operation is still active.';
}
