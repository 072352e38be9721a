import { type ChildProcess, spawn } from 'node:child_process';
import { EventEmitter } from 'node:events';
import { closeSync, openSync } from 'node:fs';
import { tmpdir } from 'node:os';
import type { Readable, Writable } from 'node:stream';
import { QelError } from '../shared/errors.ts';

interface Message {
  readonly id?: number;
  readonly method?: string;
  readonly params?: Record<string, unknown>;
  readonly sessionId?: string;
  readonly result?: unknown;
  readonly error?: { readonly message: string };
}

type Settle = (message: Message) => void;

const GONE: Message = { error: { message: 'the browser has closed' } };

/** A socket's path may have 107 bytes, of which the browser needs about 45 for names of its own. */
const LONGEST_TEMPORARY_PATH = 60;

/**
 * The browser makes a socket in its temporary folder, and ends at once if that folder's path is too long, as it is in
 * some home folders. The same folder, opened by this process, has a short path as well.
 */
function openLongTemporaryFolder(): number | undefined {
  const isLong = process.platform === 'linux' && Buffer.byteLength(tmpdir()) > LONGEST_TEMPORARY_PATH;
  return isLong ? openSync(tmpdir(), 'r') : undefined;
}

function start(executable: string, flags: readonly string[]): ChildProcess {
  const folder = openLongTemporaryFolder();
  try {
    const browser = spawn(executable, flags, {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      env: {
        ...process.env,
        ...(folder && { TMPDIR: `/proc/${process.pid}/fd/${folder}` }),
        // Windows' compatibility settings make Edge start itself once more, without our pipes.
        __COMPAT_LAYER: undefined,
      },
    });
    if (folder) browser.once('close', () => closeSync(folder));
    return browser;
  } catch (cause) {
    // Thrown, not emitted, for a program that a rule of the computer blocks.
    throw new QelError(
      'QEL_BROWSER_ENDED',
      `The system refused to start the browser: ${executable}. Ask your administrator to allow it.`,
      { cause },
    );
  }
}

/**
 * The private pipe to a browser process: JSON messages, each ended by a zero byte. Each page and worker has its own
 * session on the pipe; a session emits its events under their method names.
 */
export class BrowserConnection {
  readonly browser = new BrowserSession(this, undefined);
  /** Resolves with the exit code once the process has ended or has failed to start. */
  readonly closed: Promise<number | null>;
  readonly #process: ChildProcess;
  readonly #output: Writable;
  readonly #pending = new Map<number, Settle>();
  readonly #sessions = new Map<string, BrowserSession>();
  #isClosed = false;
  #lastId = 0;
  #unfinished: Buffer[] = [];

  constructor(
    readonly executable: string,
    readonly flags: readonly string[],
  ) {
    this.#process = start(executable, flags);
    this.#process.on('error', () => {}); // A failure to start shows in `closed`.
    this.#output = this.#process.stdio[3] as Writable;
    this.#output.on('error', () => {}); // The browser's exit shows in `closed`.
    const input = this.#process.stdio[4] as Readable;
    input.on('error', () => {});
    input.on('data', (bytes: Buffer) => this.#take(bytes));
    this.closed = new Promise((resolve) => {
      this.#process.once('close', (code) => {
        this.#isClosed = true;
        for (const settle of this.#pending.values()) settle(GONE);
        this.#pending.clear();
        resolve(code);
      });
    });
  }

  get pid(): number | undefined {
    return this.#process.pid;
  }

  get isClosed(): boolean {
    return this.#isClosed;
  }

  session(id: string): BrowserSession {
    let session = this.#sessions.get(id);
    if (!session) {
      session = new BrowserSession(this, id);
      this.#sessions.set(id, session);
    }
    return session;
  }

  send<Result>(method: string, params: object, sessionId: string | undefined): Promise<Result> {
    return new Promise((resolve, reject) => {
      const settle: Settle = ({ error, result }) =>
        error ? reject(new Error(`${method}: ${error.message}`)) : resolve(result as Result);
      if (this.#isClosed) return settle(GONE);
      const id = ++this.#lastId;
      this.#pending.set(id, settle);
      this.#output.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
    });
  }

  /** Asks the browser to exit, and kills it after three seconds. Returns its exit code. */
  async close(): Promise<number | null> {
    this.browser.send('Browser.close').catch(() => {}); // The browser may exit before it replies.
    const killTimer = setTimeout(() => this.#process.kill('SIGKILL'), 3000);
    const exitCode = await this.closed;
    clearTimeout(killTimer);
    return exitCode;
  }

  #take(bytes: Buffer): void {
    let start = 0;
    for (let end = bytes.indexOf(0); end >= 0; end = bytes.indexOf(0, start)) {
      const whole = Buffer.concat([...this.#unfinished, bytes.subarray(start, end)]);
      this.#unfinished = [];
      start = end + 1;
      this.#deliver(JSON.parse(whole.toString('utf8')));
    }
    if (start < bytes.length) this.#unfinished.push(bytes.subarray(start));
  }

  #deliver(message: Message): void {
    if (message.id !== undefined) {
      this.#pending.get(message.id)?.(message);
      this.#pending.delete(message.id);
    } else if (message.method) {
      const session = message.sessionId ? this.session(message.sessionId) : this.browser;
      session.emit(message.method, message.params);
    }
  }
}

export class BrowserSession extends EventEmitter {
  constructor(
    private readonly connection: BrowserConnection,
    private readonly id: string | undefined,
  ) {
    super();
  }

  send<Result = unknown>(method: string, params: object = {}): Promise<Result> {
    return this.connection.send(method, params, this.id);
  }
}
