import type { ReconCandidateMapping } from '../../../src/shared/recon/recon-answers.ts';
import type { PageContext } from '../../page/context.ts';
import { followReconSession, reloadSource } from '../records.ts';
import { recon } from '../state.ts';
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
 * Has the host read a log's events, and shows them. Returns false if the log was refused, after telling why. Without a
 * mapping, the stored one is used.
 */
export async function parseSource(
  sourceId: number,
  { before = '', refused }: Wording,
  mapping?: ReconCandidateMapping,
): Promise<boolean> {
  const isSame = followReconSession();
  const answer = await context.api.reconParseSource(recon.session?.id ?? 0, sourceId, mapping);
  if (!isSame()) return true;
  if (!answer.ok) {
    showStatus(answer.reason || refused, 'warning', 5000);
    return false;
  }
  await reloadSource(sourceId);
  const { eventCount, notice } = answer;
  if (notice) showStatus(`${before}Parsed ${eventCount} events. ${notice}`, 'warning', 5000);
  else showStatus(`${before}Parsed ${eventCount} events successfully.`, 'success', 3000);
  return true;
}
