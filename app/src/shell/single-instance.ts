/**
 * One process per user. The lock is a listening socket whose name the system frees when its process dies.
 *
 * Any local user can see that name, connect to it, or listen on it first. So the name and two passwords are derived
 * from a key in a folder that only this user can read:
 * - The first process ignores every peer that doesn't send the launch password.
 * - A later launch gives way only to a listener that replies with the other password.
 * - If a stranger holds the name, the key is replaced, and the name with it.
 */
import { createHmac, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdirSync, writeFileSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { codeOf, messageOf } from '../shared/errors.ts';
import { readId, readRecord, readText } from '../shared/values/read.ts';
import { readJson, writeJsonAtomically, writeJsonOnce } from '../utils/files/durable-json.ts';
import { targetPathKey } from '../utils/files/paths.ts';
import { removeFileSync } from '../utils/files/rename-remove.ts';
import { probeProcess, processStartedAt } from '../utils/process-identity.ts';
import { logFor } from '../utils/rolling-log.ts';

export interface SecondLaunch {
  readonly execPath: string;
  readonly workingDirectory: string;
}

export interface SingleInstanceOptions {
  /** The user's local folder: one process runs for each. */
  readonly folder: string;
  /** Brings the application to the front. If this throws, the application is closing and the launch waits for that. */
  readonly onSecondLaunch: (launch: SecondLaunch) => void | Promise<void>;
}

type Secrets = ReturnType<typeof deriveSecrets>;

const log = logFor('shell');

/** How long a second launch waits for a first process that is busy or closing. */
const REPLY_TIMEOUT_MS = 10_000;
/** A process that has just taken the name gets this long to record its id before it counts as a stranger. */
const RETRIES = 20;
const RETRY_MS = 50;
const MAX_MESSAGE_LENGTH = 128 * 1024;
const MAX_UNVERIFIED_PEERS = 64;

/** Returns the function that releases the lock, or undefined if another process has it and was told of this launch. */
export async function takeSingleInstance(options: SingleInstanceOptions): Promise<(() => void) | undefined> {
  const folder = join(options.folder, 'instance');
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const keyFile = join(folder, 'key.json');
  const ownerFile = join(folder, 'owner.json');

  for (let attempt = 1; ; attempt++) {
    const key = readOrCreateKey(keyFile);
    const secrets = deriveSecrets(key, folder);
    const server = await listen(secrets.address);
    if (server) {
      writeFileSync(ownerFile, JSON.stringify({ pid: process.pid, lockedAt: Date.now() }));
      if (readJson(keyFile) === key) {
        serve(server, secrets, options.onSecondLaunch);
        return () => {
          removeFileSync(ownerFile);
          server.close();
        };
      }
      server.close(); // Another launch has just replaced the key.
      continue;
    }
    if (await givesWayToOwner(ownerFile, secrets)) return undefined;
    if (attempt % RETRIES) await sleep(RETRY_MS);
    else if (readJson(keyFile) === key) {
      log.warn('Another program holds the single-instance socket; switching to a new name.');
      writeJsonAtomically(keyFile, secrets.nextKey);
    }
  }
}

function readOrCreateKey(file: string): string {
  const stored = readJson(file);
  if (isKey(stored)) return stored;
  const key = randomBytes(32).toString('hex');
  try {
    writeJsonOnce(file, key);
  } catch (error) {
    if (codeOf(error) !== 'EEXIST') throw error;
    const winner = readJson(file); // Another launch was faster, or the file is damaged.
    if (isKey(winner)) return winner;
    writeJsonAtomically(file, key);
  }
  return key;
}

const isKey = (value: unknown): value is string => typeof value === 'string' && /^[\da-f]{64}$/.test(value);

/** The folder counts too: a copy of it has a lock of its own. */
function deriveSecrets(key: string, folder: string) {
  const derive = (purpose: string) =>
    createHmac('sha256', key)
      .update(`${purpose} ${targetPathKey(resolve(folder))}`)
      .digest('hex');
  return {
    address: `${process.platform === 'win32' ? '\\\\.\\pipe\\' : '\0'}kestrune-${derive('address')}`,
    launchPassword: derive('launch'),
    replyPassword: derive('reply'),
    /** Derived, not random, so that simultaneous launches all switch to the same name. */
    nextKey: derive('next key'),
  };
}

/** Returns undefined if the name is taken. */
async function listen(address: string): Promise<Server | undefined> {
  const server = createServer().listen(address).unref();
  try {
    await once(server, 'listening');
    return server;
  } catch (error) {
    // Windows reports another user's pipe as EACCES.
    if (['EADDRINUSE', 'EACCES'].includes(codeOf(error))) return undefined;
    throw error;
  }
}

/** Strangers get no reply and cause no log line, so that they can't flood the log. */
function serve(
  server: Server,
  secrets: Secrets,
  onSecondLaunch: SingleInstanceOptions['onSecondLaunch'],
): void {
  const unverified = new Set<Socket>();
  server.on('error', () => {}); // A connection that couldn't be accepted; a real launch tries again.
  server.on('connection', async (socket) => {
    const [oldest] = unverified.add(socket);
    if (unverified.size > MAX_UNVERIFIED_PEERS) oldest?.destroy();
    const [password, ...launch] = (await readLine(socket)).split('\0');
    unverified.delete(socket);
    if (password !== secrets.launchPassword) return void socket.destroy();
    try {
      await onSecondLaunch({ execPath: readText(launch[0]), workingDirectory: readText(launch[1]) });
      socket.end(`${secrets.replyPassword}\n`);
    } catch (error) {
      log.info('A second launch waits for the end of this one.', { reason: messageOf(error) });
    }
  });
}

/** Tells the running process of this launch. Returns false if that process has ended, or the listener isn't ours. */
async function givesWayToOwner(ownerFile: string, secrets: Secrets): Promise<boolean> {
  const owner = readRecord(readJson(ownerFile));
  const pid = readId(owner.pid);
  if (pid === process.pid || probeProcess(pid) !== 'alive') return false;

  const timeout = AbortSignal.timeout(REPLY_TIMEOUT_MS);
  const socket = connect({ path: secrets.address, signal: timeout });
  socket.write(`${[secrets.launchPassword, process.execPath, process.cwd()].join('\0')}\n`);
  const reply = await readLine(socket);
  socket.destroy();
  if (!timeout.aborted) return reply === secrets.replyPassword;

  // After a crash, a younger process may have been given the owner's id.
  if (Date.parse(processStartedAt(pid) ?? '') > Number(owner.lockedAt)) {
    removeFileSync(ownerFile);
    return false;
  }
  log.warn('The running application could not be told of this launch.', { pid });
  return true;
}

/** The peer's first line, or '' if the peer disconnects first or sends too much. */
function readLine(socket: Socket): Promise<string> {
  return new Promise((done) => {
    let text = '';
    socket.setEncoding('utf8').on('data', (chunk: string) => {
      text += chunk;
      if (chunk.includes('\n')) done(text.slice(0, text.indexOf('\n')));
      if (text.length > MAX_MESSAGE_LENGTH) socket.destroy();
    });
    socket.on('error', () => {}).on('close', () => done(''));
  });
}
