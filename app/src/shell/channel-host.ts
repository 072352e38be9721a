import { codeOf, messageOf, QelError } from '../shared/errors.ts';
import type { ShellMessage } from '../shared/page-messages.ts';
import { packAnswer } from '../utils/pack-answer.ts';
import type { Answerer, ChannelHost, PageRequest } from './shell.ts';

export interface Channels extends ChannelHost {
  /** Runs the channel's handler and writes the reply for the page, as JSON messages. Never throws. */
  answer(id: number, channel: string, payload: unknown, request: PageRequest): AsyncIterable<string>;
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

/** Runs the work and writes the reply for the page, as JSON messages: its result, or its error. Never throws. */
export async function* replyWith(id: number, method: string, work: () => unknown): AsyncGenerator<string> {
  try {
    for (const part of packAnswer(await work())) {
      if (typeof part === 'string') yield `{"kind":"answer","id":${id},${part.slice(1)}`;
      else yield toJson({ kind: 'answer', id, ...part });
    }
  } catch (error) {
    // Only the code and the message leave the host: other fields and the stack can hold private paths.
    const message = `Error invoking remote method '${method}': Error: ${messageOf(error)}`;
    yield toJson({ kind: 'refusal', id, code: codeOf(error), message });
  }
}

export const toJson = (message: ShellMessage): string => JSON.stringify(message);
