import { fieldsOf, type Fields } from '#shared/fields.ts';
import { waitAtMost } from '#shared/wait-at-most.ts';
import { recordsOf, textOf } from '../../protocols/agent-records.ts';
import type { AgentConnection } from '../../transports/agent-connection.ts';

/*
 * What is at work for the user. Codex stops only the one turn that it is told to: its helpers, which have threads of their
 * own, would go on, and so would the commands of all.
 */

interface Turn {
  readonly turnId: string;
  readonly itemIds: Set<unknown>;
  isOver: boolean;
}

const INTERRUPT_MS = 2_000;

export function createCodexWork(ownThreadId: () => string) {
  /** The last one of each thread. */
  const turns = new Map<string, Turn>();

  function note(method: string, params: Fields): void {
    const threadId = textOf(params['threadId']);
    const { id, status } = fieldsOf(params['turn']);
    if (method === 'turn/started') {
      turns.set(threadId, { turnId: textOf(id), itemIds: new Set(), isOver: false });
    } else if (method === 'item/started') {
      turns.get(threadId)?.itemIds.add(fieldsOf(params['item'])['id']);
    } else if (method === 'turn/completed') {
      const turn = turns.get(threadId);
      if (turn) turn.isOver = true;
      // What the user's turn has left running, such as a server, goes on from now on.
      if (threadId !== ownThreadId() || status === 'interrupted') return;
      for (const [each, { isOver }] of turns) if (isOver) turns.delete(each);
    }
  }

  /** Ends what the stopped turn has begun, and every helper that is at work. */
  async function end({ request: ask }: Pick<AgentConnection, 'request'>): Promise<void> {
    const endings = [...turns].map(async ([threadId, { turnId, itemIds, isOver }]) => {
      if (!isOver && threadId !== ownThreadId()) {
        // An older Codex gives no answer when the turn has just ended by itself.
        const interrupted = ask('turn/interrupt', { threadId, turnId }, { timeoutMs: 0 });
        await waitAtMost(interrupted, INTERRUPT_MS, 'Codex is silent.').catch(() => {});
      }
      const { data } = fieldsOf(await ask('thread/backgroundTerminals/list', { threadId }));
      const own = recordsOf(data).filter(({ itemId }) => itemIds.has(itemId));
      await Promise.all(
        own.map(({ processId }) => ask('thread/backgroundTerminals/terminate', { threadId, processId })),
      );
    });
    await Promise.allSettled(endings); // a helper that was closed leaves nothing, and refuses
  }

  return { note, end };
}
