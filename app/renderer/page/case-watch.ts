import type { PageContext } from './context.ts';
import { followCase, loadActiveCaseBundle, onCaseLoaded } from './open-case.ts';

const PAUSE = 5000;
/** A colleague's import changes the case all the time. The page then loads it for a tenth of the time at most. */
const PAUSE_PER_LOAD = 10;
const LONGEST_PAUSE = 60_000;

let context: Pick<PageContext, 'api' | 'state' | 'operations'>;
let timer: ReturnType<typeof setTimeout> | undefined;
let loadTook = 0;
/** Up to which audit row others have changed nothing since the load whose newest row is `loaded`. */
let looked = { loaded: 0, upTo: 0 };
/** Whether some of the user's own long work ran at the last look. It may have brought in its last file since. */
let wasWorking = false;

/**
 * Loads the open case again once another user has changed it, so that nobody decides on what isn't so any more, and
 * while the user's own import brings in files.
 */
export const qelCaseWatch = Object.freeze({
  init(given: typeof context): void {
    context = given;
    onCaseLoaded(lookLater);
    document.addEventListener('visibilitychange', () => void look());
  },
});

function lookLater(): void {
  timer ??= setTimeout(look, Math.min(Math.max(PAUSE, loadTook * PAUSE_PER_LOAD), LONGEST_PAUSE));
}

async function look(): Promise<void> {
  clearTimeout(timer);
  timer = undefined;
  const { bundle } = context.state;
  if (!bundle || document.hidden) return; // Continues when a case is loaded, and when the page is shown again.
  const isCurrent = followCase();
  try {
    const loaded = bundle.newestLogId;
    const { changes, newestLogId } = await context.api.caseGetOthersChanges(bundle.case.id, {
      sinceLogId: looked.loaded === loaded ? looked.upTo : loaded,
      limit: 1,
    });
    if (!isCurrent()) return;
    const isWorking = context.operations.listActive().length > 0;
    const mayHaveBrought = (isWorking || wasWorking) && newestLogId > loaded;
    wasWorking = isWorking;
    if (changes.length || mayHaveBrought) {
      const start = performance.now();
      await loadActiveCaseBundle();
      loadTook = performance.now() - start;
    } else looked = { loaded, upTo: newestLogId };
  } catch (error) {
    console.error("Other users' changes could not be looked for.", error);
  }
  if (isCurrent()) lookLater();
}
