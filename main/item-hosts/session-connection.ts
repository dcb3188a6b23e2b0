/*
 * Waits for the host, checks that the page is still the one that asked, then hands each side one
 * end of a port pair under a shared connection id.
 */
import { randomUUID } from 'node:crypto';
import type { DesktopRuntime, Port, RequestEvent, Wire } from '#runtime/port.ts';
import { sessionPort, type SessionConnection } from '#shared/item-hosts/session-connection.ts';
import type { UtilityHost } from './utility-host.ts';

/** Joins a page with the host of an agent or a terminal, over a port of their own. */
export async function connectPageToHost(
  { joinedPorts, windowOf }: Pick<DesktopRuntime, 'joinedPorts' | 'windowOf'>,
  { page, frame }: RequestEvent,
  host: UtilityHost,
  assertCurrent: () => void,
): Promise<SessionConnection> {
  // Read before the wait, so that a frame that has navigated meanwhile is noticed even if it is
  // still the main frame.
  const { address } = frame;
  await host.ready;
  assertCurrent();
  if (page.destroyed || !windowOf(page)) throw new Error('The session window closed during connection.');
  if (frame.gone || page.mainFrame !== frame || frame.address !== address) {
    throw new Error('The session page changed during connection.');
  }
  const binding = { connection: randomUUID(), hostGeneration: host.generation };
  const [ofHost, ofPage]: readonly [Port, Port] = joinedPorts();
  // Comes before the send: a host that refuses throws here, and the page is told nothing.
  host.attachPort(ofHost, { connection: binding.connection });
  page.send(sessionPort.channel, binding satisfies Wire, [ofPage]);
  return binding;
}
