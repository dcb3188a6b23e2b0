import { randomUUID } from 'node:crypto';
import { chmod, mkdir, mkdtemp, rm } from 'node:fs/promises';
import { createServer, type Server, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { AGENT_ACTIVITY_LIMITS } from '#shared/agent-activity/agent-activity.ts';

/** Where the hooks of agents report. Nothing is ever answered. */
export interface HookIngestServer {
  /** The address, as soon as it listens. It goes on until it is closed, and can be started again. */
  start(): Promise<string>;
  close(): Promise<void>;
}

/** Systems refuse a longer path of a socket; the shortest limit is 103 bytes. */
const MAX_SOCKET_PATH_BYTES = 96;
const SILENCE_MS = 1_000;

/** `onFrame` gets the one line that each connection may send. */
export function createHookIngestServer(folder: string, onFrame: (text: string) => void): HookIngestServer {
  const sockets = new Set<Socket>();
  let listening: Promise<{ readonly server: Server; readonly endpoint: string }> | null = null;

  async function listen(): Promise<{ readonly server: Server; readonly endpoint: string }> {
    const endpoint = await prepareEndpoint(folder);
    const server = createServer(receive);
    const { promise, resolve, reject } = Promise.withResolvers<void>();
    server.on('error', (error) => {
      console.warn('Agent activity ingest server error:', error);
      reject(error);
    });
    server.listen(endpoint, resolve);
    await promise;
    return { server, endpoint };
  }

  function receive(socket: Socket): void {
    let received = Buffer.alloc(0);
    sockets.add(socket);
    socket.setTimeout(SILENCE_MS, () => socket.destroy());
    socket.on('error', () => {}); // the hook was ended
    socket.on('close', () => sockets.delete(socket));
    socket.on('data', (part: Buffer) => {
      received = Buffer.concat([received, part]);
      const end = received.indexOf('\n');
      if (end < 0 && received.length <= AGENT_ACTIVITY_LIMITS.frameBytes) return;
      socket.destroy();
      if (received.length <= AGENT_ACTIVITY_LIMITS.frameBytes) onFrame(received.toString('utf8', 0, end));
    });
  }

  async function start(): Promise<string> {
    listening ??= listen().catch((error: unknown) => {
      listening = null;
      throw error;
    });
    return (await listening).endpoint;
  }

  async function close(): Promise<void> {
    const opened = await listening?.catch(() => null);
    listening = null;
    if (!opened) return;
    for (const socket of sockets) socket.destroy();
    await new Promise((resolve) => opened.server.close(resolve));
    // A folder that was made for it goes with it.
    if (!isPipe(opened.endpoint)) await rm(path.dirname(opened.endpoint), { recursive: true, force: true });
  }

  return Object.freeze({ start, close });
}

/** A name that nobody else on this computer can listen at, nor connect to. */
async function prepareEndpoint(folder: string): Promise<string> {
  if (process.platform === 'win32') return `\\\\.\\pipe\\marrovek-agent-activity-${randomUUID()}`;
  const socket = path.join(folder, 'activity.sock');
  if (Buffer.byteLength(socket) > MAX_SOCKET_PATH_BYTES) {
    return path.join(await mkdtemp(path.join(tmpdir(), 'marrovek-aa-')), 'activity.sock');
  }
  await mkdir(folder, { recursive: true, mode: 0o700 });
  await chmod(folder, 0o700);
  await rm(socket, { force: true }); // the application has crashed before
  return socket;
}

function isPipe(endpoint: string): boolean {
  return endpoint.startsWith('\\\\.\\pipe\\');
}
