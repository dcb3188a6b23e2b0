import { expect, test } from 'vitest';
import { EMPTY_AGENT_DISPLAY } from '#shared/agents/contract/display.ts';
import { SESSION_PORT_MESSAGE } from '#shared/item-hosts/session-connection.ts';
import type { SessionRuntimeFailure } from '#shared/item-hosts/item-execution-bridge.ts';
import { createAgentConversation, type AgentDesktop } from './agent-conversation.ts';

test('late news of the end of a process does not end the one that has taken its place', async () => {
  let lives = 0;
  const begin = async () => ({
    revision: 1,
    session: { id: 's', instanceId: `life ${(lives += 1)}` },
    display: EMPTY_AGENT_DISPLAY,
    capabilities: {},
  });
  let tellFailure!: (failure: SessionRuntimeFailure) => void;
  const conversation = createAgentConversation({
    desktop: {
      onSessionRuntimeFailure(listener) {
        tellFailure = listener;
        return () => {};
      },
      createAgentSession: begin as never,
      resumeAgentSession: begin as never,
      async connectAgentSession() {
        const binding = { connection: crypto.randomUUID(), hostGeneration: 'host' };
        window.postMessage({ type: SESSION_PORT_MESSAGE, binding }, '*', [new MessageChannel().port2]);
        return binding;
      },
    } as Partial<AgentDesktop> as AgentDesktop,
    project: {} as never,
    itemId: crypto.randomUUID(),
    runtimeId: 'aster',
    target: null,
    storage: sessionStorage,
  });
  const phase = () => conversation.getState().phase;
  const end = (life: number) =>
    tellFailure({ kind: 'agent', id: 's', instanceId: `life ${life}`, code: 'HOST_EXITED', message: '' });
  await conversation.start();
  end(1);
  expect(phase()).toBe('ended');

  const resumed = conversation.start();
  end(1);
  expect(phase()).toBe('starting');
  await resumed;
  end(1);
  expect(phase()).toBe('open');
  end(2);
  expect(phase()).toBe('ended');
  conversation.dispose();
});
