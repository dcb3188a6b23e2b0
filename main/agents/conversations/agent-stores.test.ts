/*
 * Runs the real discover against a mocked utility host, so that only its memory of cursors between
 * calls is under test. The hosts and programs given to the stores merely pass through. Every look
 * uses the same owner, agent and root path, and so continues one scan.
 */
import { expect, test, vi } from 'vitest';
import type { AgentHostCalls } from '#local-api/agents/conversation/agent-host-calls.ts';
import type { ProjectOperation } from '../../projects/sessions/project-operation-registry.ts';
import { createAgentStores } from './agent-stores.ts';

type Question = AgentHostCalls['discover'][0];
const answer = vi.hoisted(() => vi.fn<(question: Question) => object>());
vi.mock('../../item-hosts/utility-host.ts', () => ({
  createUtilityHost: () => ({
    ready: Promise.resolve(),
    close: async () => {},
    call: async (_: string, [question]: readonly [Question]) => answer(question),
  }),
}));

function lookInto() {
  const stores = createAgentStores({
    hosts: { startInTurn: async (start: () => unknown) => start() },
    programs: { find: async () => ({}) },
  } as never);
  const operation = {
    context: { ownerId: 1, projectId: 'project', rootPath: '/garden' },
    signal: new AbortController().signal,
    assertCurrent() {},
  } as unknown as ProjectOperation;
  return (cursor: string | null) => stores.discover('aster', cursor, operation);
}

test('a list that leads back into itself ends with a failure', async () => {
  const look = lookInto();
  // The key 'null' stands for the first page, as the template string turns a null cursor into
  // text. The looks remember a, then b; the third, from b, is told a again. That differs from its
  // own cursor, so only the remembered set can reveal the loop.
  const next: Readonly<Record<string, string>> = { null: 'a', a: 'b', b: 'a' };
  answer.mockImplementation(({ cursor }) => ({ sessions: [], nextCursor: next[`${cursor}`] }));
  await look(null);
  await look('a');
  await expect(look('b')).rejects.toMatchObject({ code: 'HISTORY_CURSOR_LOOP' });
});
