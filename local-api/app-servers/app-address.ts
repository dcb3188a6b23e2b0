import { createHash } from 'node:crypto';
import type { Server } from 'node:net';
import { listenLocally } from './listen-locally.ts';

/**
 * Below this name each app has a host of its own. It belongs to the site of the windows, or the browser would keep no
 * cookies in their frames and nobody could log in.
 */
const APPS_HOST = 'apps.marrovek.localhost';

/**
 * The host under which the windows show an app. The port of an app that has ended may be given to the next one: by this
 * name it finds nothing that the other has stored, nor a service worker that answers in its place.
 */
export function appHostOf(rootPath: string, appPath: string): string {
  const hash = createHash('sha256').update(`${rootPath}\n${appPath}`).digest('hex');
  return `a${hash.slice(0, 16)}.${APPS_HOST}`;
}

/** Below those that systems give away, and above those that browsers refuse. */
const FIRST_PORT = 16_384;
const PORTS = 16_384;
const MAX_TRIES = 8;

/**
 * Listens at the port that this app has each time, or at the next free one. Browsers keep what a page has stored by its
 * port, too: at another one the app would find nothing, or what an app before it has left there.
 */
export async function listenForApp(server: Server, host: string): Promise<number> {
  const own = Number.parseInt(host.slice(1, 9), 16);
  for (let tries = 0; tries < MAX_TRIES; tries += 1) {
    try {
      return await listenLocally(server, FIRST_PORT + ((own + tries) % PORTS));
    } catch {
      // Somebody else has it.
    }
  }
  return listenLocally(server);
}

/** The same address by the app's own host. Null where a certificate names the host. */
export function withHost(address: string, host: string): string | null {
  const url = new URL(address);
  if (url.protocol !== 'http:') return null;
  url.hostname = host;
  return url.href;
}

/** The port is all that a manifest can ask for. */
export function fillPort(text: string, port: number): string {
  return text.replaceAll('${port}', String(port));
}

export function buildLocalUrl(template: string, port: number): string {
  const url = new URL(fillPort(template, port));
  if (!/^https?:$/.test(url.protocol)) throw new Error('App preview URL must use http or https.');
  if (!['127.0.0.1', 'localhost'].includes(url.hostname)) {
    throw new Error('App preview URL must bind to localhost.');
  }
  if (url.port !== String(port) || url.username !== '' || url.password !== '') {
    throw new Error('App preview URL must use the allocated localhost port without credentials.');
  }
  return url.href;
}

export function buildHealthUrl(address: string, path: string): string {
  const url = new URL(path, address);
  if (url.origin === new URL(address).origin) return url.href;
  throw new Error('App preview health URL must use the app preview origin.');
}
