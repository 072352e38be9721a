import type { ReconCandidateMapping, ReconParseResult } from '../../../src/shared/recon/recon-answers.ts';
import { QelTimeFormat } from '../../../src/shared/time-format.ts';
import type { PageContext } from '../../page/context.ts';
import { isReconSessionShown, reloadSource } from '../records.ts';
import { showStatus } from '../status.ts';

interface Wording {
  /** Stands before the result. */
  readonly before?: string;
  readonly refused: string;
}

let context: Pick<PageContext, 'api'>;

export const qelReconParsing = Object.freeze({
  init(given: typeof context): void {
    context = given;
  },
});

/**
 * Has the host read a log's events, and shows them if the log's session is shown by then. Returns false if the log was
 * refused, after telling why. Without a mapping, the stored one is used.
 */
export async function parseSource(
  sessionId: number,
  sourceId: number,
  { before = '', refused }: Wording,
  mapping?: ReconCandidateMapping,
): Promise<boolean> {
  const answer = await context.api.reconParseSource(sessionId, sourceId, mapping);
  if (!isReconSessionShown(sessionId)) return true;
  if (!answer.ok) {
    showStatus(answer.reason || refused, 'warning', 5000);
    return false;
  }
  await reloadSource(sourceId);
  const { eventCount, notice } = answer;
  const events = `${before}Parsed ${eventCount} events`;
  if (notice) showStatus(`${events}${spanOf(answer)}. ${notice}`, 'warning', 9000);
  else showStatus(`${events} successfully${spanOf(answer)}.`, 'success', 7000);
  return true;
}

/** A log that was read wrongly is seen by its first and last time. */
function spanOf({ firstTime, lastTime }: ReconParseResult): string {
  if (!firstTime) return '';
  const [first, last] = [firstTime, lastTime].map((time) =>
    QelTimeFormat.formatLocalDateTimeWithOffset(time, { includeSeconds: true }),
  );
  return first === last ? `, at ${first}` : `, from ${first} to ${last}`;
}
