import { fieldsOf, type Fields } from '#shared/fields.ts';
import { recordsOf, textOf } from '../../protocols/agent-records.ts';
import type { CodexRequest } from './codex-history.ts';

/*
 * What is at work for the user. Codex stops only the one turn that it is told to: its helpers, which have threads of their
 * own, would go on, and so would the commands of all.
 */

interface Turn {
  readonly turnId: string;
  readonly itemIds: Set<unknown>;
  isOver: boolean;
}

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
  async function end(request: CodexRequest): Promise<void> {
    const endings = [...turns].map(async ([threadId, { turnId, itemIds, isOver }]) => {
      if (!isOver) await request('turn/interrupt', { threadId, turnId }).catch(() => {}); // it has just ended
      const { data } = await request('thread/backgroundTerminals/list', { threadId });
      const own = recordsOf(data).filter(({ itemId }) => itemIds.has(itemId));
      await Promise.all(
        own.map(({ processId }) => request('thread/backgroundTerminals/terminate', { threadId, processId })),
      );
    });
    await Promise.allSettled(endings); // a helper that was closed leaves nothing, and refuses
  }

  return { note, end };
}
