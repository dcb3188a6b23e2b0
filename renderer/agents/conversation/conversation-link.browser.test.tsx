import { expect, test, vi } from 'vitest';
import { createHostRpc } from '#shared/item-hosts/host-rpc.ts';
import { SESSION_PORT_MESSAGE } from '#shared/item-hosts/session-connection.ts';
import { linkConversation } from './conversation-link.ts';

test('a page that was too slow starts over and goes on, also while it acknowledges', async () => {
  const binding = { connection: 'connection', hostGeneration: 'host' };
  const { port1: host, port2: port } = new MessageChannel();
  const firstAnswer = Promise.withResolvers<void>();
  const acknowledged: string[] = [];
  let attached = 0;
  const rpc = createHostRpc({
    generation: binding.connection,
    send: (message) => host.postMessage(message),
    async handle(method, [request]) {
      if (method === 'attach') {
        attached += 1;
        return { subscriptionId: `subscription-${attached}`, snapshot: { revision: attached } };
      }
      const { subscriptionId } = request as { subscriptionId: string };
      if (method === 'acknowledge') {
        acknowledged.push(subscriptionId);
        if (attached === 1) await firstAnswer.promise;
      }
      return {};
    },
  });
  host.addEventListener('message', ({ data }) => void rpc.receive(data));
  host.start();
  window.postMessage({ type: SESSION_PORT_MESSAGE, binding }, '*', [port]);
  const onLost = vi.fn();
  const linking = linkConversation({
    desktop: { connectAgentSession: async () => binding },
    project: {} as never,
    session: { sessionId: 's', instanceId: 'i' },
    onSnapshot: () => {},
    onLost,
  });
  await vi.waitUntil(() => acknowledged.length === 1);

  const frame = { type: 'resync-required', subscriptionId: 'subscription-1' };
  host.postMessage({ type: 'agent-frame', connection: binding.connection, frame });
  firstAnswer.resolve();

  await vi.waitUntil(() => acknowledged.includes('subscription-2'));
  expect(onLost).not.toHaveBeenCalled();
  (await linking).close();
});
