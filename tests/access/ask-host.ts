import assert from 'node:assert/strict';
import type { Page } from 'puppeteer-core';
import type { QelApi } from '../../app/src/shared/channels/bridge.ts';

declare const qelApi: QelApi;

export interface Ask {
  readonly channel: string;
  readonly payload?: unknown;
}

export interface Outcome {
  readonly channel: string;
  /** The host's answer, or the message of its refusal. */
  readonly answer?: unknown;
  readonly refusal?: string;
}

/** Sends requests as a compromised page could: on any channel, with any payload. */
export const askHost = (page: Page, asks: readonly Ask[]): Promise<Outcome[]> =>
  page.evaluate(async (text) => {
    const { stringify } = JSON;

    /** Forges the request by replacing `JSON.stringify`, with which the bridge serialises it. */
    function ask({ channel, payload }: Ask): Promise<unknown> {
      JSON.stringify = (message: object) => stringify({ ...message, channel, payload });
      try {
        return qelApi.getPaths();
      } finally {
        JSON.stringify = stringify;
      }
    }

    return Promise.all(
      (JSON.parse(text) as Ask[]).map(async (one) => {
        try {
          return { channel: one.channel, answer: await ask(one) };
        } catch (error) {
          const refusal = String((error as Error).message).replace(/^Error invoking .*?: Error: /, '');
          return { channel: one.channel, refusal };
        }
      }),
    );
  }, JSON.stringify(asks));

/** Sends one request and returns its answer. Fails if the host refuses. */
export async function askOne(page: Page, channel: string, payload: object): Promise<Record<string, unknown>> {
  const [outcome] = await askHost(page, [{ channel, payload }]);
  assert.equal(outcome?.refusal, undefined, channel);
  return outcome?.answer as Record<string, unknown>;
}

export const ADMIN = { username: 'ann', displayName: 'Ann Lee', password: 'correct horse' };

/** Sets the application up and returns the token of its first administrator's session. */
export const setUp = async (page: Page) => (await askOne(page, 'auth:setup', ADMIN)).token;
