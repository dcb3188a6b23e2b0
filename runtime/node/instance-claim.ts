import { randomBytes, timingSafeEqual } from 'node:crypto';
import {
  accessSync,
  chmodSync,
  constants,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  unlinkSync,
  writeFileSync,
} from 'node:fs';
import { createServer, connect, type Server, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { setTimeout as delay } from 'node:timers/promises';
import { deserialize, serialize } from 'node:v8';
import type { RuntimeEvents, Wire } from '../port.ts';

type Launch = RuntimeEvents['second-launch'];

export interface InstanceClaim {
  /** True for the first instance of this data folder; false when the first one has confirmed the hand-over. */
  claim(handOver: Wire): Promise<boolean>;
  /** Hand-overs that came earlier are kept and delivered now. Called once, when the first listener exists. */
  deliverTo(listener: (launch: Launch) => void): void;
  /**
   * Takes no more hand-overs. The claim itself lasts until the process has ended, so that the next instance
   * finds finished data; a launch that comes meanwhile waits for that.
   */
  close(): void;
}

const MAX_MESSAGE_BYTES = 1024 * 1024;
/** More launches than anybody can mean, before the first instance listens. */
const MAX_KEPT_LAUNCHES = 32;
const ANSWER_MS = 5_000;
/** An instance that is starting or ending may be silent for a while. */
const GIVE_UP_MS = 20_000;
const SECRET_BYTES = 32;

/**
 * Who holds the lock on `instance.lock` is the first instance; the system frees it however that process ends.
 * The holder listens on a local socket and writes its address and a secret to `instance.json`:
 *
 *     second ── secret, launch ──> first
 *            <────── "kept" ──────
 */
export function createInstanceClaim(dataFolder: string): InstanceClaim {
  const kept: Launch[] = [];
  let listener: ((launch: Launch) => void) | null = null;
  let server: Server | null = null;
  let isClosed = false;

  async function claim(handOver: Wire): Promise<boolean> {
    mkdirSync(dataFolder, { recursive: true, mode: 0o700 });
    accessSync(dataFolder, constants.W_OK); // else the browser would be the first to fail, in words of its own
    const launch = serialize({ handOver, argv: process.argv, folder: currentFolder() } satisfies Launch);
    const giveUp = performance.now() + GIVE_UP_MS;
    while (performance.now() < giveUp) {
      if (takeLock(path.join(dataFolder, 'instance.lock'))) {
        server = await listen(dataFolder, receive);
        return true;
      }
      if (await handOverTo(dataFolder, launch)) return false;
      await delay(20 + 60 * Math.random()); // two that disturb each other at the lock must fall out of step
    }
    throw new Error('The application is already running, but it does not answer.');
  }

  /** False when the launch cannot be kept. */
  function receive(launch: Launch): boolean {
    if (isClosed) return false; // it was on its way already
    if (listener !== null) listener(launch);
    else if (kept.length < MAX_KEPT_LAUNCHES) kept.push(launch);
    else return false;
    return true;
  }

  function deliverTo(next: (launch: Launch) => void): void {
    listener = next;
    for (const launch of kept.splice(0)) next(launch);
  }

  function close(): void {
    isClosed = true;
    server?.close();
  }

  return Object.freeze({ claim, deliverTo, close });
}

/** A database file is the one thing that Node can lock so that the system frees it after a crash. */
function takeLock(file: string): boolean {
  const database = new DatabaseSync(file, { timeout: 0 });
  try {
    database.exec('PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE'); // writes nothing: the disk may be full
    process.once('exit', () => database.close()); // also keeps the handle from being collected, and the lock with it
    return true;
  } catch (error) {
    database.close();
    if ((error as { errcode?: number }).errcode === SQLITE_BUSY) return false;
    throw error;
  }
}
const SQLITE_BUSY = 5;

async function listen(dataFolder: string, receive: (launch: Launch) => boolean): Promise<Server> {
  const secret = randomBytes(SECRET_BYTES);
  const address = makeAddress();
  const server = createServer({ allowHalfOpen: true }, (socket) => {
    socket.on('error', () => {}); // a launch that is broken off must not end this instance
    readLaunch(socket, secret).then(
      (launch) => socket.end(launch !== null && receive(launch) ? 'kept' : ''),
      () => socket.destroy(),
    );
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject).listen(address, resolve);
  });
  server.unref();
  if (process.platform !== 'win32') {
    chmodSync(address, 0o600);
    const folder = path.dirname(address);
    process.once('exit', () => rmSync(folder, { recursive: true, force: true }));
  }
  const file = path.join(dataFolder, 'instance.json');
  removeLeftSocket(file);
  try {
    writeFileSync(`${file}.new`, JSON.stringify({ address, secret: secret.toString('hex') }), {
      mode: 0o600,
    });
    renameSync(`${file}.new`, file);
  } catch (error) {
    // On a full disk, the user needs this instance more than later launches need the way to it.
    console.warn('Later launches will not find this instance:', error);
  }
  return server;
}

/** After a crash the last run's socket is still there. */
function removeLeftSocket(file: string): void {
  try {
    const { address } = JSON.parse(readFileSync(file, 'utf8'));
    unlinkSync(address);
    rmdirSync(path.dirname(address));
  } catch {
    // nothing was left
  }
}

/** A new address for each run, in a folder that only this user can enter; the path must stay below 104 bytes. */
function makeAddress(): string {
  if (process.platform === 'win32') return `\\\\.\\pipe\\marrovek-${randomBytes(16).toString('hex')}`;
  const places = [process.env['XDG_RUNTIME_DIR'], tmpdir(), '/tmp'];
  for (const place of places) {
    if (!place || place.length > 70) continue;
    try {
      return path.join(mkdtempSync(path.join(place, 'marrovek-')), 'instance');
    } catch {
      // not there or not ours: the next place
    }
  }
  throw new Error('There is no temporary folder for the socket of this application.');
}

/** Null when the sender does not know the secret. */
async function readLaunch(socket: Socket, secret: Buffer): Promise<Launch | null> {
  socket.setTimeout(ANSWER_MS, () => socket.destroy(new Error('The other instance is silent.')));
  const chunks: Buffer[] = [];
  let length = 0;
  for await (const chunk of socket.iterator({ destroyOnReturn: false }) as AsyncIterable<Buffer>) {
    length += chunk.length;
    if (length > MAX_MESSAGE_BYTES) throw new Error('The other instance sends too much.');
    chunks.push(chunk);
  }
  const message = Buffer.concat(chunks);
  if (length < SECRET_BYTES || !timingSafeEqual(message.subarray(0, SECRET_BYTES), secret)) return null;
  return deserialize(message.subarray(SECRET_BYTES));
}

/** True when the first instance has confirmed; false when it is not listening yet or any more. */
async function handOverTo(dataFolder: string, launch: Buffer): Promise<boolean> {
  try {
    const first = JSON.parse(readFileSync(path.join(dataFolder, 'instance.json'), 'utf8'));
    const socket = connect(first.address);
    socket.setTimeout(ANSWER_MS, () => socket.destroy(new Error('The first instance is silent.')));
    socket.end(Buffer.concat([Buffer.from(first.secret, 'hex'), launch]));
    let answer = '';
    for await (const chunk of socket) answer += String(chunk);
    return answer === 'kept';
  } catch {
    return false;
  }
}

/** Empty when the folder of this process was deleted. */
function currentFolder(): string {
  try {
    return process.cwd();
  } catch {
    return '';
  }
}
