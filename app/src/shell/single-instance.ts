import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { resolve } from 'node:path';
import { text } from 'node:stream/consumers';
import { codeOf } from '../shared/errors.ts';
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
  readonly onSecondLaunch: (launch: SecondLaunch) => void;
}

const log = logFor('shell');

/** The first process ended while we spoke to it, so its place is free. */
const ENDED = new Set(['ECONNREFUSED', 'ECONNRESET', 'ENOENT', 'EPIPE']);
/** How long a second launch waits for a first process that is too busy to listen. */
const PATIENCE_MILLISECONDS = 3000;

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
  try {
    const launch = readRecord(JSON.parse(await text(socket)));
    onSecondLaunch({
      execPath: readText(launch.execPath),
      workingDirectory: readText(launch.workingDirectory),
    });
  } catch (error) {
    log.warn('A second launch could not be understood.', error);
  }
}

/** Answers false if there is no first process any more. */
async function tellFirst(address: string): Promise<boolean> {
  const launch: SecondLaunch = { execPath: process.execPath, workingDirectory: process.cwd() };
  const socket = connect(address).end(JSON.stringify(launch)).resume();
  try {
    // The other side closes once it has read the message.
    await once(socket, 'close', { signal: AbortSignal.timeout(PATIENCE_MILLISECONDS) });
    return true;
  } catch (error) {
    socket.destroy();
    if (ENDED.has(codeOf(error))) return false;
    log.warn('The running application could not be told of this launch.', error);
    return true;
  }
}
