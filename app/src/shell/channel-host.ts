import { codeOf, messageOf, QelError } from '../shared/errors.ts';
import { packRows, WrittenAnswer } from '../shared/packed-rows.ts';
import type { ShellMessage } from '../shared/page-messages.ts';
import type { Answerer, ChannelHost, PageRequest } from './shell.ts';

export interface Channels extends ChannelHost {
  /** Runs the channel's handler and returns the reply for the page, as JSON. Never rejects. */
  answer(id: number, channel: string, payload: unknown, request: PageRequest): Promise<string>;
}

export function createChannels(): Channels {
  const answerers = new Map<string, Answerer>();
  return {
    handle(channel, answer) {
      if (answerers.has(channel))
        throw new QelError('CHANNEL_TAKEN', `Duplicate IPC handler registration: ${channel}`);
      answerers.set(channel, answer);
    },

    answer: (id, channel, payload, request) =>
      replyWith(id, channel, () => {
        const answerer = answerers.get(channel);
        if (!answerer) throw new QelError('UNKNOWN_CHANNEL', 'Nothing here answers this request.');
        return answerer(request, payload);
      }),
  };
}

/** Runs the work and returns the reply for the page, as JSON: its result, or its error. Never rejects. */
export async function replyWith(id: number, method: string, work: () => unknown): Promise<string> {
  try {
    const answer = await work();
    if (answer instanceof WrittenAnswer) return `{"kind":"answer","id":${id},${answer.json.slice(1)}`;
    return toJson({ kind: 'answer', id, ...packRows(answer) });
  } catch (error) {
    // Only the code and the message leave the host: other fields and the stack can hold private paths.
    const message = `Error invoking remote method '${method}': Error: ${messageOf(error)}`;
    return toJson({ kind: 'refusal', id, code: codeOf(error), message });
  }
}

export const toJson = (message: ShellMessage): string => JSON.stringify(message);
