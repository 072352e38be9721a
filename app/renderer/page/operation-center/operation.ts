export type OperationStatus = 'active' | 'success' | 'error' | 'cancelled';

export interface OperationStep {
  readonly label: string;
  /** Still to come, if left out. */
  readonly state?: OperationStatus | 'done' | 'pending';
}

/** What the user can do with the outcome. */
export interface ResultAction {
  /** "View item", if left out. */
  readonly label?: string;
  readonly run: () => unknown;
}

export interface OperationOptions {
  /** Says in the id what the operation is: "file-import". */
  readonly kind?: string;
  readonly title?: string;
  readonly currentStep?: string;
  readonly steps?: readonly (string | OperationStep)[];
  /** The host's jobs can end before the work does: only its caller knows the outcome. */
  readonly waitForResult?: boolean;
  /** Shown only once something happens: the user may still close the dialog that comes first. */
  readonly deferred?: boolean;
}

export interface OperationPatch {
  readonly currentStep?: string;
  readonly steps?: readonly (string | OperationStep)[];
  /** From 0 to 100; null when nobody knows how much is left. */
  readonly percent?: number | null;
}

/** Work that takes long enough to be watched. */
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
  readonly waitsForResult: boolean;
  /** The host's jobs that still work for it; they can be cancelled. */
  readonly jobIds: readonly string[];
  readonly resultAction: ResultAction | null;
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
    waitsForResult: options.waitForResult ?? false,
    jobIds: [],
    resultAction: null,
  };
}

export const patchOperation = (
  operation: Operation,
  { currentStep, steps, percent }: OperationPatch,
): Operation => ({
  ...operation,
  currentStep: currentStep || operation.currentStep,
  steps: steps?.map(toStep) ?? operation.steps,
  percent: percent === undefined ? operation.percent : percent && Math.min(Math.max(percent, 0), 100),
});

const toStep = (step: string | OperationStep): OperationStep =>
  typeof step === 'string' ? { label: step } : step;

/** "7s", "62m 05s". */
export function formatElapsed(ms: number): string {
  const seconds = Math.max(Math.round(ms / 1000), 0);
  if (seconds < 60) return `${seconds}s`;
  return `${Math.floor(seconds / 60)}m ${String(seconds % 60).padStart(2, '0')}s`;
}
