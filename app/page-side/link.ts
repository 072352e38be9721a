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
  keepWindowManners(tell);

  function settle(message: Exclude<ShellMessage, { kind: 'notice' }>): void {
    const question = asked.get(message.id);
    asked.delete(message.id);
    if (message.kind === 'answer') question?.resolve(message.answer);
    else question?.reject(new Error(message.message));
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
      tell({ ...question, id });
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
