import type { DevToolsSession } from './devtools-connection.ts';

/**
 * What the rules of a session can grant, by the browser's own names. It refuses everything else by itself. Access to
 * loopback servers must not be granted: all websites in the page's frames would get it too. The page needs no grant,
 * as it comes from such a server.
 */
const PERMISSIONS = { 'clipboard-sanitized-write': 'clipboard-write' };

/** The browser asks nobody about a page that it shows: it gets the answers beforehand, with each document. */
export function applyPermissions(
  { connection }: DevToolsSession,
  address: string,
  permits: (name: string) => boolean,
): void {
  const origin = URL.parse(address)?.origin ?? 'null';
  if (origin === 'null') return; // nothing is granted to a blank document
  for (const [name, permission] of Object.entries(PERMISSIONS)) {
    const setting = permits(name) ? 'granted' : 'denied';
    connection.browser
      .send('Browser.setPermission', { permission: { name: permission }, setting, origin })
      .catch((error: unknown) => console.warn(`The browser does not take "${name}":`, error));
  }
}
