import { readFileSync } from 'node:fs';
import { type PageMessage, parsePageMessage } from '../shared/page-messages.ts';
import { builtFile } from '../utils/build-folder.ts';
import { logFor } from '../utils/rolling-log.ts';
import type { BrowserSession } from './browser-connection.ts';

interface Context {
  readonly id: number;
  readonly auxData: { readonly isDefault: boolean; readonly frameId: string };
}

interface ConsoleCall {
  readonly executionContextId: number;
  readonly args: readonly { readonly value?: unknown; readonly objectId?: string }[];
}

/**
 * A message of the window's document. Other messages may reach the document between those of the reply, which is dropped
 * if another document has loaded meanwhile.
 */
export interface IncomingMessage {
  readonly message: PageMessage;
  readonly reply: (messages: AsyncIterable<string>) => void;
  /** The local path of the `File` that the document holds under this id. Rejects if the file isn't on disk. */
  readonly pathOfFile: (id: number) => Promise<string>;
}

export interface PageLink {
  /** Resolves once the browser forwards the documents' messages. */
  readonly opened: Promise<unknown>;
  /** Texts arrive whole and in order. They are dropped while the window has no document. */
  send(text: string): void;
  /** Registers the bridge script, with these constants in scope. Must be done before the document starts to load. */
  provideBridge(constants: Readonly<Record<string, unknown>>): Promise<void>;
  /** Returns whether a bridge was provided since the last call: each document needs fresh constants. */
  consumeBridge(): boolean;
}

/** Marks the console call with which a document hands over its port object: a binding carries only text. */
export const PORT_MARK = 'kestrune-port';

/** A long text arrives in a quarter of the time when it is sent in parts, each of which fits into the pipe. */
const PART_LENGTH = 30_000;
/** The messages of a long reply that may be on their way at once. What the page is sent meanwhile waits behind them. */
const MAX_ON_THE_WAY = 4;
/** Far above any real request, and below the length at which joining strings throws. */
const MAX_BUFFERED_LENGTH = 400_000_000;

const log = logFor('shell');

/** Connects to the bridge script of the window's top document. Frames inside it get no answer. */
export function openPageLink(
  page: BrowserSession,
  frame: string,
  onMessage: (incoming: IncomingMessage) => void,
): PageLink {
  const bridge = readFileSync(builtFile('page-bridge.js'), 'utf8');
  let contextId: number | undefined;
  let port: Promise<string> | undefined;
  let scriptId: string | undefined;
  let isProvided = false;
  /** The parts received so far of long requests, by request id. */
  const partial = new Map<number, string>();

  page.on('Runtime.executionContextCreated', ({ context }: { context: Context }) => {
    if (!context.auxData.isDefault || context.auxData.frameId !== frame) return;
    contextId = context.id;
    port = undefined;
    partial.clear();
  });
  page.on('Runtime.consoleAPICalled', ({ executionContextId, args: [mark, given] }: ConsoleCall) => {
    if (mark?.value !== PORT_MARK || !given?.objectId || executionContextId !== contextId || port) return;
    port = callOn(given.objectId, 'function () { return this; }');
    port.catch(() => {}); // The document has already been replaced.
  });
  page.on('Runtime.bindingCalled', (call: { executionContextId: number; payload: string }) => {
    const sender = port;
    if (!sender || call.executionContextId !== contextId) return;
    const message = readMessage(call.payload);
    if (!message) return;
    onMessage({
      message,
      reply: (messages) => void deliverEach(sender, messages),
      pathOfFile: (id) => pathOfFile(sender, id),
    });
  });

  /** Returns undefined for a malformed message, and until the last part of a long one has arrived. */
  function readMessage(json: string): PageMessage | undefined {
    const message = parsePageMessage(json);
    if (!message) log.warn('Dropped a malformed message from the page.', { length: json.length });
    if (message?.kind !== 'part') return message;
    const { id, text, isLast } = message;
    const buffered = [...partial.values()].reduce((sum, { length }) => sum + length, text.length);
    // What is left of an oversized request is dropped as malformed.
    const joined = buffered > MAX_BUFFERED_LENGTH ? '' : (partial.get(id) ?? '') + text;
    partial.set(id, joined);
    if (!isLast) return undefined;
    partial.delete(id);
    return readMessage(joined);
  }

  async function callOn(objectId: string, body: string, ...values: unknown[]): Promise<string> {
    const { result } = await page.send<{ result: { objectId: string } }>('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration: body,
      arguments: values.map((value) => ({ value })),
      // The result would otherwise join the console's group, which is released when the console is cleared.
      objectGroup: PORT_MARK,
    });
    return result.objectId;
  }

  async function deliverEach(to: Promise<string>, messages: AsyncIterable<string>): Promise<void> {
    const onTheWay: Promise<boolean>[] = [];
    for await (const message of messages) {
      onTheWay.push(deliver(to, message));
      if (onTheWay.length === MAX_ON_THE_WAY && !(await onTheWay.shift())) return;
    }
  }

  /** Resolves once the document has taken the text in: false if it has been replaced. */
  async function deliver(to: Promise<string>, text: string): Promise<boolean> {
    try {
      const objectId = await to;
      const parts: Promise<unknown>[] = [];
      for (let start = 0; start < text.length; start += PART_LENGTH) {
        const end = start + PART_LENGTH;
        const receive = 'function (part, isLast) { this.receive(part, isLast); }';
        parts.push(callOn(objectId, receive, text.slice(start, end), end >= text.length));
      }
      await Promise.all(parts);
      return true;
    } catch {
      return false;
    }
  }

  async function pathOfFile(holder: Promise<string>, id: number): Promise<string> {
    const objectId = await callOn(await holder, 'function (id) { return this.fileOf(id); }', id);
    return (await page.send<{ path: string }>('DOM.getFileInfo', { objectId })).path;
  }

  return {
    opened: Promise.all([
      page.send('Runtime.enable'),
      page.send('Runtime.addBinding', { name: 'hostBinding' }),
    ]),

    send(text) {
      if (port) void deliver(port, text);
    },

    async provideBridge(constants) {
      const previous = scriptId;
      const source = wrapBridge(bridge, constants);
      const added = page.send<{ identifier: string }>('Page.addScriptToEvaluateOnNewDocument', { source });
      scriptId = (await added).identifier;
      if (previous) await page.send('Page.removeScriptToEvaluateOnNewDocument', { identifier: previous });
      isProvided = true;
    },

    consumeBridge() {
      const wasProvided = isProvided;
      isProvided = false;
      return wasProvided;
    },
  };
}

/** Removes the binding from every document before its scripts run. Only the top `file:` document gets the bridge. */
function wrapBridge(bridge: string, constants: Readonly<Record<string, unknown>>): string {
  const declarations = Object.entries(constants).map(
    ([name, value]) => `const ${name} = ${JSON.stringify(value)};`,
  );
  return `{
    const hostBinding = globalThis.hostBinding;
    delete globalThis.hostBinding;
    if (window === top && location.protocol === 'file:') {
      const hostPort = {};
      console.debug('${PORT_MARK}', hostPort);
      ${declarations.join('\n')}
      try {
        ${bridge}
      } catch (error) {
        const { message = String(error), stack = '' } = error ?? {};
        hostBinding(JSON.stringify({ kind: 'broken', message, stack }));
      }
    }
  }`;
}
