/**
 * The place of a log's time on the timeline: the parsed time and the log's clock offset, as an ISO instant. Returns ''
 * for a time that was not parsed. Throws for an offset that leads out of the range of dates.
 */
export function alignedTimestamp(parsedTs: string, offsetSeconds: number): string {
  const parsed = Date.parse(parsedTs);
  if (Number.isNaN(parsed)) return '';
  const aligned = new Date(parsed + offsetSeconds * 1000);
  if (Number.isNaN(aligned.getTime())) {
    throw new Error('Recon source clock offset exceeds the supported date range.');
  }
  return aligned.toISOString();
}
