/*
 * Plays the host's side of a conversation over a real MessageChannel and checks which revisions a
 * linked page shows. The host's port goes to the window by message, news is posted through it, and
 * the revisions the page reports back tell the test when to go on.
 */
import { expect, test, vi } from 'vitest';
import { EMPTY_AGENT_DISPLAY } from '#shared/agents/contract/display.ts';
import type { AgentSessionNews, AgentSessionSnapshot } from '#shared/agents/contract/session-snapshot.ts';
import { SESSION_PORT_MESSAGE } from '#shared/item-hosts/session-connection.ts';
import { linkConversation } from './conversation-link.ts';

test('a page follows, tells what it shows, and starts over when it must', async () => {
  const binding = { connection: 'connection', hostGeneration: 'host' };
  const { port1: host, port2: port } = new MessageChannel();
  const told: number[] = [];
  host.addEventListener('message', ({ data }) => void told.push(data.shown));
  host.start();
  window.postMessage({ type: SESSION_PORT_MESSAGE, binding }, '*', [port]);
  const post = (news: AgentSessionNews) => host.postMessage(news);
  const whole = (revision: number) =>
    post({ snapshot: { revision, display: EMPTY_AGENT_DISPLAY } as AgentSessionSnapshot });
  const grow = (revision: number) => {
    const displayPatch = {
      values: { runningTurnId: `${revision}` },
      removed: [],
      replaced: [],
      grown: [],
      added: [],
    };
    post({ change: { revision, displayPatch, session: {} } as never });
  };
  const shown: unknown[] = [];
  const onLost = vi.fn();
  // Posted before the link exists: a port holds its messages until it is started.
  whole(1);
  const { close } = await linkConversation({
    desktop: { connectAgentSession: async () => binding },
    project: {} as never,
    session: { sessionId: 's', instanceId: 'i' },
    onSnapshot: ({ revision, display }) => shown.push([revision, display.runningTurnId]),
    onLost,
  });
  await vi.waitUntil(() => told.includes(1));
  grow(2);
  // Arrives while the drawing of revision 2 is still pending, so one drawing covers both and 2 is
  // missing from the expected list.
  grow(3);
  // Without this wait revision 9 would replace 3 before it was drawn.
  await vi.waitUntil(() => told.includes(3));
  whole(9);
  await vi.waitUntil(() => told.includes(9));
  expect(shown).toEqual([
    [1, null],
    [3, '3'],
    [9, null],
  ]);
  expect(onLost).not.toHaveBeenCalled();
  close();
});
