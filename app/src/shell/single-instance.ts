import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { resolve } from 'node:path';
import { createInterface } from 'node:readline';
import { text } from 'node:stream/consumers';
import { codeOf, messageOf } from '../shared/errors.ts';
import { readRecord, readText } from '../shared/values/read.ts';
import { targetPathKey } from '../utils/files/paths.ts';
import { logFor } from '../utils/rolling-log.ts';

export interface SecondLaunch {
  readonly execPath: string;
  readonly workingDirectory: string;
}

export interface SingleInstanceOptions {
  /** The user's local folder: one process runs for each. */
  readonly folder: string;
  /** Brings the application to the front. If that fails, it is closing, and the launch waits for its end. */
  readonly onSecondLaunch: (launch: SecondLaunch) => void | Promise<void>;
}

const log = logFor('shell');

/** The first process ended while we spoke to it, so its place is free. */
const ENDED = new Set(['ECONNREFUSED', 'ECONNRESET', 'ENOENT', 'EPIPE']);
/** How long a second launch waits for a first process that is too busy to listen, or that ends. */
const PATIENCE_MILLISECONDS = 10_000;
const TAKEN = 'taken';

/**
 * Makes this process the one for the folder and answers how to give that up. If there is one already, tells it of
 * this launch and answers undefined.
 */
export async function takeSingleInstance(options: SingleInstanceOptions): Promise<(() => void) | undefined> {
  const address = addressOf(options.folder);
  for (;;) {
    const server = await listen(address);
    if (server) {
      server.on('connection', (socket) => receive(socket, options.onSecondLaunch));
      return () => server.close();
    }
    if (await tellFirst(address)) return undefined;
  }
}

/** A name that the system forgets with the process that holds it: a crash leaves nothing to clear away. */
function addressOf(folder: string): string {
  const key = createHash('sha256')
    .update(targetPathKey(resolve(folder)))
    .digest('hex');
  return process.platform === 'win32' ? `\\\\.\\pipe\\kestrune-${key}` : `\0kestrune-${key}`;
}

async function listen(address: string): Promise<Server | undefined> {
  const server = createServer().listen(address).unref();
  try {
    await once(server, 'listening');
    return server;
  } catch (error) {
    if (codeOf(error) === 'EADDRINUSE') return undefined;
    throw error;
  }
}

async function receive(socket: Socket, onSecondLaunch: SingleInstanceOptions['onSecondLaunch']) {
  socket.on('error', () => {}); // Someone has ended the second launch.
  try {
    const [line] = await once(createInterface(socket), 'line');
    const launch = readRecord(JSON.parse(line));
    await onSecondLaunch({
      execPath: readText(launch.execPath),
      workingDirectory: readText(launch.workingDirectory),
    });
    socket.end(TAKEN);
  } catch (error) {
    log.info('A second launch waits for the end of this one.', { reason: messageOf(error) });
  }
}

/** Answers false if there is no first process any more, or was none that still took the launch. */
async function tellFirst(address: string): Promise<boolean> {
  const launch: SecondLaunch = { execPath: process.execPath, workingDirectory: process.cwd() };
  const socket = connect({ path: address, signal: AbortSignal.timeout(PATIENCE_MILLISECONDS) });
  try {
    socket.write(`${JSON.stringify(launch)}\n`);
    return (await text(socket)) === TAKEN;
  } catch (error) {
    if (ENDED.has(codeOf(error))) return false;
    log.warn('The running application could not be told of this launch.', error);
    return true;
  }
}
