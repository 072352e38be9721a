import { QelError } from '../src/shared/errors.ts';
import type { HostLink } from '../src/shared/host-meta.ts';
import type { PageMessage, ShellMessage } from '../src/shared/page-messages.ts';
import './host-constants.ts';
import { keepWindowManners } from './window-manners.ts';

type Listener = (data: unknown) => void;

type Question =
  | { readonly kind: 'request'; readonly channel: string; readonly payload: unknown }
  | { readonly kind: 'path' };

interface Asked {
  readonly resolve: (answer: unknown) => void;
  readonly reject: (refusal: Error) => void;
  readonly file?: unknown;
}

/** The page stands still while a text goes to the host; a photo's would hold it up for half a second. */
const PART_LENGTH = 1_000_000;

/** Opens the page's one way to the host. The bridge script calls it once, before any script of the page runs. */
export function openHostLink(): HostLink {
  const asked = new Map<number, Asked>();
  const listeners = new Map<string, Set<Listener>>();
  let lastId = 0;
  let unfinished = '';

  hostPort.take = (part, isLast) => {
    unfinished += part;
    if (!isLast) return;
    const message: ShellMessage = JSON.parse(unfinished);
    unfinished = '';
    if (message.kind === 'notice') notify(message.event, message.data);
    else settle(message);
  };
  hostPort.fileOf = (id) => asked.get(id)?.file;
  hostPort.countOpenRequests = () => asked.size;
  keepWindowManners(tell);

  function settle(message: Exclude<ShellMessage, { kind: 'notice' }>): void {
    const question = asked.get(message.id);
    asked.delete(message.id);
    if (message.kind === 'answer') question?.resolve(message.answer);
    else
      question?.reject(
        message.code ? new QelError(message.code, message.message) : new Error(message.message),
      );
  }

  function notify(event: string, data: unknown): void {
    for (const listener of [...(listeners.get(event) ?? [])]) {
      try {
        listener(data);
      } catch (error) {
        reportError(error); // The other listeners still have to hear of it.
      }
    }
  }

  function ask(question: Question, file?: unknown): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = ++lastId;
      void tellInParts(id, JSON.stringify({ ...question, id }));
      asked.set(id, { resolve, reject, file });
    });
  }

  return {
    meta: hostMeta,
    request: (channel, payload) => ask({ kind: 'request', channel, payload }),
    subscribe(event, listener) {
      const those = listeners.get(event) ?? new Set();
      listeners.set(event, those.add(listener));
      return () => those.delete(listener);
    },
    pathOfFile: async (file) => String(await ask({ kind: 'path' }, file)),
  };
}

const tell = (message: PageMessage): void => hostBinding(JSON.stringify(message));

async function tellInParts(id: number, text: string): Promise<void> {
  if (text.length <= PART_LENGTH) return hostBinding(text);
  for (let start = 0; start < text.length; start += PART_LENGTH) {
    const end = start + PART_LENGTH;
    tell({ kind: 'part', id, text: text.slice(start, end), isLast: end >= text.length });
    await new Promise((resolve) => setTimeout(resolve)); // The user's turn.
  }
}
