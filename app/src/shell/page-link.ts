import { readFileSync } from 'node:fs';
import type { PageMessage } from '../shared/page-messages.ts';
import { builtFile } from '../utils/build-folder.ts';
import type { BrowserSession } from './browser-connection.ts';

interface Context {
  readonly id: number;
  readonly auxData: { readonly isDefault: boolean; readonly frameId: string };
}

interface ConsoleCall {
  readonly executionContextId: number;
  readonly args: readonly { readonly value?: unknown; readonly objectId?: string }[];
}

/** What a document of the window says. A reply goes to that document, or nowhere once another has its place. */
export interface Letter {
  readonly message: PageMessage;
  readonly reply: (text: string) => void;
  /** Where the file lies that the document holds under this id. Rejects when it lies nowhere. */
  readonly pathOfFile: (id: number) => Promise<string>;
}

export interface PageLink {
  /** Settles once the browser tells what its documents say. */
  readonly opened: Promise<unknown>;
  /** Texts arrive whole and in order; one for a window that has no document yet is dropped. */
  send(text: string): void;
  /**
   * Gives the next document its bridge, with these constants in scope. That can't be done any more while the
   * document is on its way.
   */
  provideBridge(constants: Readonly<Record<string, unknown>>): Promise<void>;
  /** Uses the bridge for a document, and answers whether there was one for it. */
  useBridge(): boolean;
}

/** Marks the console call with which a document hands over its port: a binding carries nothing but text. */
export const PORT_MARK = 'kestrune-port';

/** A long text arrives in less than half the time when it travels in parts. */
const PART_LENGTH = 64_000;

/** Speaks with the bridge script of the window's own document; frames inside it get no answer. */
export function openPageLink(
  page: BrowserSession,
  frame: string,
  onLetter: (letter: Letter) => void,
): PageLink {
  const bridge = readFileSync(builtFile('page-bridge.js'), 'utf8');
  let contextId: number | undefined;
  let port: Promise<string> | undefined;
  let scriptId: string | undefined;
  let isProvided = false;
  /** Requests of which only the first parts have arrived, by their ids. */
  const unfinished = new Map<number, string>();

  page.on('Runtime.executionContextCreated', ({ context }: { context: Context }) => {
    if (!context.auxData.isDefault || context.auxData.frameId !== frame) return;
    contextId = context.id;
    port = undefined;
    unfinished.clear();
  });
  page.on('Runtime.consoleAPICalled', ({ executionContextId, args: [mark, given] }: ConsoleCall) => {
    if (mark?.value !== PORT_MARK || !given?.objectId || executionContextId !== contextId || port) return;
    // Whoever clears the console would take the port away with it, were there no second hold on it.
    port = callOn(given.objectId, 'function () { return this; }');
    port.catch(() => {}); // The document has gone already.
  });
  page.on('Runtime.bindingCalled', (call: { executionContextId: number; payload: string }) => {
    const asker = port;
    if (!asker || call.executionContextId !== contextId) return;
    const message = wholeMessage(JSON.parse(call.payload));
    if (!message) return;
    onLetter({
      message,
      reply: (text) => deliver(asker, text),
      pathOfFile: (id) => pathOfFile(asker, id),
    });
  });

  function wholeMessage(message: PageMessage): PageMessage | undefined {
    if (message.kind !== 'part') return message;
    const { id, text, isLast } = message;
    const soFar = (unfinished.get(id) ?? '') + text;
    unfinished.set(id, soFar);
    if (!isLast) return undefined;
    unfinished.delete(id);
    return JSON.parse(soFar);
  }

  async function callOn(objectId: string, body: string, ...values: unknown[]): Promise<string> {
    const { result } = await page.send<{ result: { objectId: string } }>('Runtime.callFunctionOn', {
      objectId,
      functionDeclaration: body,
      arguments: values.map((value) => ({ value })),
    });
    return result.objectId;
  }

  async function deliver(to: Promise<string>, text: string): Promise<void> {
    try {
      const objectId = await to;
      const parts: Promise<unknown>[] = [];
      for (let start = 0; start < text.length; start += PART_LENGTH) {
        const end = start + PART_LENGTH;
        const take = 'function (part, isLast) { this.take(part, isLast); }';
        parts.push(callOn(objectId, take, text.slice(start, end), end >= text.length));
      }
      await Promise.all(parts);
    } catch {
      // The document has gone, and whoever waited in it.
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
      if (port) deliver(port, text);
    },

    async provideBridge(constants) {
      const last = scriptId;
      const source = wrapBridge(bridge, constants);
      const added = page.send<{ identifier: string }>('Page.addScriptToEvaluateOnNewDocument', { source });
      scriptId = (await added).identifier;
      if (last) await page.send('Page.removeScriptToEvaluateOnNewDocument', { identifier: last });
      isProvided = true;
    },

    useBridge() {
      const wasProvided = isProvided;
      isProvided = false;
      return wasProvided;
    },
  };
}

/** Every document loses the binding before its scripts run; only the window's own, which is a file, gets a bridge. */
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
        const { message = String(error), stack = null } = error ?? {};
        hostBinding(JSON.stringify({ kind: 'broken', message, stack }));
      }
    }
  }`;
}
