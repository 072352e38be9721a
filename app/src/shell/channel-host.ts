import { codeOf, messageOf, QelError } from '../shared/errors.ts';
import type { ShellMessage } from '../shared/page-messages.ts';
import type { Answerer, ChannelHost, PageRequest } from './shell.ts';

export interface Channels extends ChannelHost {
  /** Answers a page's request as the message that goes back, whatever happens. */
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

    async answer(id, channel, payload, request) {
      try {
        const answerer = answerers.get(channel);
        if (!answerer) throw new QelError('UNKNOWN_CHANNEL', 'Nothing here answers this request.');
        return toText({ kind: 'answer', id, answer: await answerer(request, payload) });
      } catch (error) {
        // Only the code and the message leave the host: other fields and the stack can hold private paths.
        const message = `Error invoking remote method '${channel}': Error: ${messageOf(error)}`;
        return toText({ kind: 'refusal', id, code: codeOf(error), message });
      }
    },
  };
}

const toText = (message: ShellMessage): string => JSON.stringify(message);
