import type { ResultAction } from '../toasts.ts';

export type OperationStatus = 'active' | 'success' | 'error' | 'cancelled';

export interface OperationStep {
  readonly label: string;
  /** Defaults to `pending`. */
  readonly state?: OperationStatus | 'done' | 'pending';
  /** The current steps with which this one begins, besides its own label. The ones before it are then done. */
  readonly begunBy?: readonly string[];
}

/** What a finished operation shows besides its summary. */
export interface OperationResult {
  readonly action?: ResultAction | undefined;
  /** One line each, such as the files left out of an import. With any, the operation stays until the user closes it. */
  readonly details?: readonly string[];
}

export interface OperationOptions {
  /** The prefix of the id, such as "file-import". */
  readonly kind?: string;
  readonly title?: string;
  readonly currentStep?: string;
  readonly steps?: readonly (string | OperationStep)[];
  /** Keeps the operation active after its file jobs end, until the caller reports the outcome. */
  readonly waitForResult?: boolean;
  /** Hidden until the first progress, because the user may still cancel the dialog that comes first. */
  readonly deferred?: boolean;
  /** For work that is usually quick: the drawer opens only if it fails or takes longer than two seconds. */
  readonly quiet?: boolean;
}

export interface OperationPatch {
  readonly currentStep?: string;
  readonly steps?: readonly (string | OperationStep)[];
  /** From 0 to 100; null for indeterminate progress. */
  readonly percent?: number | null;
}

/** Long-running work whose progress is shown. */
export interface Operation {
  readonly id: string;
  readonly kind: string;
  readonly title: string;
  readonly status: OperationStatus;
  readonly currentStep: string;
  readonly steps: readonly OperationStep[];
  readonly percent: number | null;
  readonly startedAt: number;
  readonly finishedAt: number | null;
  readonly isVisible: boolean;
  readonly isMinimized: boolean;
  readonly isQuiet: boolean;
  readonly waitsForResult: boolean;
  /** Finished while nobody was signed in, or with details to read: it stays until the user closes it. */
  readonly isUnseen: boolean;
  /** The host's running file jobs, which can be cancelled. */
  readonly jobIds: readonly string[];
  readonly resultAction: ResultAction | null;
  readonly details: readonly string[];
}

let operationsBegun = 0;

export function newOperation(options: OperationOptions): Operation {
  const { kind = '', title = 'Working', currentStep = 'Starting', steps = [] } = options;
  const startedAt = Date.now();
  const prefix = kind.replace(/[^\w-]/g, '').toLowerCase() || 'operation';
  return {
    id: `${prefix}-${startedAt}-${++operationsBegun}`,
    kind,
    title,
    status: 'active',
    currentStep,
    steps: steps.map(toStep),
    percent: null,
    startedAt,
    finishedAt: null,
    isVisible: !options.deferred,
    isMinimized: false,
    isQuiet: options.quiet ?? false,
    waitsForResult: options.waitForResult ?? false,
    isUnseen: false,
    jobIds: [],
    resultAction: null,
    details: [],
  };
}

export const patchOperation = (
  operation: Operation,
  { currentStep = '', steps, percent }: OperationPatch,
): Operation => ({
  ...operation,
  currentStep: currentStep || operation.currentStep,
  steps: steps?.map(toStep) ?? tickPassed(operation.steps, currentStep),
  percent: percent === undefined ? operation.percent : percent && Math.min(Math.max(percent, 0), 100),
});

function tickPassed(steps: readonly OperationStep[], currentStep: string): readonly OperationStep[] {
  const current = steps.findIndex(
    ({ label, begunBy }) => label === currentStep || begunBy?.includes(currentStep),
  );
  return steps.map((step, place) => {
    if (place > current) return step;
    return { ...step, state: place < current ? 'done' : 'active' };
  });
}

const toStep = (step: string | OperationStep): OperationStep =>
  typeof step === 'string' ? { label: step } : step;

/** "7s", "62m 05s". */
export function formatElapsed(ms: number): string {
  const seconds = Math.max(Math.round(ms / 1000), 0);
  if (seconds < 60) return `${seconds}s`;
  return `${Math.floor(seconds / 60)}m ${String(seconds % 60).padStart(2, '0')}s`;
}
