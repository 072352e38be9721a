import { caseChannels } from '../src/shared/channels/cases.ts';
import { QelError } from '../src/shared/errors.ts';
import type { HostLink } from '../src/shared/host-meta.ts';
import { createAnswerReader, type KnownStretches } from '../src/shared/packed-rows.ts';
import type { PageMessage, ShellMessage, SpellingSuggestions } from '../src/shared/page-messages.ts';
import { readRecord } from '../src/shared/values/read.ts';
import './host-constants.ts';

type Listener = (data: unknown) => void;

/** A message that the shell answers, before it gets its id. */
type Question =
  | { readonly kind: 'request'; readonly channel: string; readonly payload: unknown }
  | { readonly kind: 'spelling' | 'add-word'; readonly word: string }
  | { readonly kind: 'path' };

interface PendingQuestion {
  readonly resolve: (answer: unknown) => void;
  readonly reject: (refusal: Error) => void;
  readonly reader: ReturnType<typeof createAnswerReader>;
  readonly file?: unknown;
}

/** The link as the bridge script sees it; `qelApi` exposes only the `HostLink` part. */
export interface ShellLink extends HostLink {
  send(message: PageMessage): void;
  checkSpelling(word: string): Promise<SpellingSuggestions>;
  addToDictionary(word: string): Promise<unknown>;
}

/** The page is blocked while a text goes to the host; a whole photo would block it for half a second. */
const PART_LENGTH = 1_000_000;

/** Opens the page's only connection to the host. Called once, before any script of the page runs. */
export function openHostLink(): ShellLink {
  const pending = new Map<number, PendingQuestion>();
  const listeners = new Map<string, Set<Listener>>();
  let lastId = 0;
  let received = '';
  /** Of the case that was read last. The open case is read again after each change, and most of a large one is the same. */
  let lastCase: { readonly caseId: unknown; readonly stretches: KnownStretches } | undefined;

  hostPort.receive = (part, isLast) => {
    received += part;
    if (!isLast) return;
    const message: ShellMessage = JSON.parse(received);
    received = '';
    if (message.kind === 'notice') notify(message.event, message.data);
    else settle(message);
  };
  hostPort.fileOf = (id) => pending.get(id)?.file;
  hostPort.countOpenRequests = () => pending.size;

  function settle(reply: Exclude<ShellMessage, { kind: 'notice' }>): void {
    const question = pending.get(reply.id);
    if (!question) return;
    const { resolve, reject, reader } = question;
    const forget = () => pending.delete(reply.id);
    if (reply.kind === 'refusal') {
      forget();
      reject(reply.code ? new QelError(reply.code, reply.message) : new Error(reply.message));
    } else if ('stretch' in reply) reader.add(reply);
    else void reader.finish(reply).then(resolve, reject).finally(forget);
  }

  function notify(event: string, data: unknown): void {
    for (const listener of [...(listeners.get(event) ?? [])]) {
      try {
        listener(data);
      } catch (error) {
        reportError(error); // One failing listener must not keep the event from the others.
      }
    }
  }

  function readerFor(question: Question): PendingQuestion['reader'] {
    if (question.kind !== 'request' || question.channel !== caseChannels.caseGetBundle.name) {
      return createAnswerReader();
    }
    const { caseId } = readRecord(question.payload);
    const reader = createAnswerReader(lastCase?.caseId === caseId ? lastCase?.stretches : undefined);
    lastCase = { caseId, stretches: reader.stretches };
    return reader;
  }

  function ask(question: Question, file?: unknown): Promise<unknown> {
    return new Promise((resolve, reject) => {
      const id = ++lastId;
      void sendInParts(id, JSON.stringify({ ...question, id }));
      pending.set(id, { resolve, reject, reader: readerFor(question), file });
    });
  }

  return {
    meta: hostMeta,
    send,
    request: (channel, payload) => ask({ kind: 'request', channel, payload }),
    subscribe(event, listener) {
      const subscribed = listeners.get(event) ?? new Set();
      listeners.set(event, subscribed.add(listener));
      return () => subscribed.delete(listener);
    },
    pathOfFile: async (file) => String(await ask({ kind: 'path' }, file)),
    offerFile: ({ title, name, text }) => send({ kind: 'file', title, name, text }),
    closeWindow: () => send({ kind: 'close' }),
    forgetAnswers() {
      lastCase = undefined;
    },
    checkSpelling: (word) => ask({ kind: 'spelling', word }) as Promise<SpellingSuggestions>,
    addToDictionary: (word) => ask({ kind: 'add-word', word }),
  };
}

const send = (message: PageMessage): void => hostBinding(JSON.stringify(message));

async function sendInParts(id: number, text: string): Promise<void> {
  if (text.length <= PART_LENGTH) return hostBinding(text);
  for (let start = 0; start < text.length; start += PART_LENGTH) {
    const end = start + PART_LENGTH;
    send({ kind: 'part', id, text: text.slice(start, end), isLast: end >= text.length });
    await new Promise((resolve) => setTimeout(resolve)); // Lets the page handle input between parts.
  }
}
