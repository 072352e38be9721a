import type { Page } from 'puppeteer-core';
import type { QelApi } from '../app/src/shared/channels/bridge.ts';

declare const qelApi: QelApi;

type LongRequest =
  | 'caseExportFull'
  | 'caseMapStateSet'
  | 'dbBackup'
  | 'dbRestore'
  | 'evidenceLibrary'
  | 'globalSearch'
  | 'graphGetAllData'
  | 'incidentMapExportPdf'
  | 'logsExportSystemFiltered'
  | 'reconClipAdd'
  | 'reconParseSource'
  | 'reconPreparePlayback'
  | 'reconSourceAdd'
  | 'timelineExportPdf';

/**
 * Runs one request in the page, and asks the host something small throughout. Returns the request's answer and the
 * longest time that the host took for a small one, in milliseconds.
 */
export function requestWhileAsking<Channel extends LongRequest>(
  page: Page,
  channel: Channel,
  ...values: Parameters<QelApi[Channel]>
): Promise<{ readonly answer: Awaited<ReturnType<QelApi[Channel]>>; readonly longestWait: number }> {
  return page.evaluate(
    async (channel, ...values) => {
      let isOver = false;
      let longestWait = 0;
      const request = qelApi[channel] as (...values: unknown[]) => ReturnType<QelApi[Channel]>;
      const running = Promise.resolve(request(...values)).finally(() => {
        isOver = true;
      });
      while (!isOver) {
        const asked = performance.now();
        await qelApi.cancelFileJob('none');
        if (!isOver) longestWait = Math.max(longestWait, performance.now() - asked);
        await Promise.race([running, new Promise((resolve) => setTimeout(resolve, 20))]);
      }
      return { answer: await running, longestWait };
    },
    channel,
    ...values,
  );
}
