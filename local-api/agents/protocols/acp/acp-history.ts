import path from 'node:path';
import { fieldsOf, type Fields } from '#shared/fields.ts';
import type { AgentEvent, ToldPrompt } from '../../agent-events/agent-event.ts';
import {
  joinTurns,
  readHistoryPage,
  type AgentHistoryPage,
  type AgentHistoryRead,
} from '../../runtimes/agent-history.ts';
import { unwrapPrompt } from '../../security/prompt-wrapping.ts';
import { recordsOf, showAttachments, textOf } from '../agent-records.ts';
import type { AcpClient } from './acp-client.ts';
import { contentText, createAcpTurn, type AcpTurn } from './acp-turn.ts';

/* The conversations that an agent keeps: its list, and one of them as it tells it again when it is opened. */

/** Null from an agent that does not tell them. */
export async function listAcpSessions(
  client: AcpClient,
  workspaceRoot: string,
  fallbackTitle: string,
  cursor: string | null,
): Promise<AgentHistoryPage | null> {
  const { capabilities } = client.agent;
  const { list } = fieldsOf(capabilities['sessionCapabilities']);
  if (!list && capabilities['listSessions'] !== true) return null;
  const params = { cwd: workspaceRoot, ...(cursor !== null && { cursor }) };
  // An agent at work may answer only when it has done that.
  const page = await client.request('session/list', params, { timeoutMs: 0 });
  const ours = recordsOf(page['sessions']).filter(({ cwd }) => (cwd ?? workspaceRoot) === workspaceRoot);
  const entries = ours.map(({ sessionId, title, createdAt, updatedAt }) => ({
    providerSessionId: sessionId,
    title: title || fallbackTitle,
    createdAt,
    updatedAt,
  }));
  return readHistoryPage(entries, page['nextCursor']);
}

interface ToldTurn {
  readonly turn: AcpTurn;
  /** In the protocol's blocks. */
  readonly prompt: Fields[];
  readonly events: AgentEvent[];
}

const MAX_JOINED = 16_384;

/** Collects what an agent tells while it opens a conversation. When it is too much, the newest turns are those that stay. */
export function createAcpReplay() {
  const turns: ToldTurn[] = [];
  const byMessage = new Map<string, ToldTurn>();
  let current: ToldTurn | null = null;
  let isSpeaking = false;

  function openTurn(): ToldTurn {
    const turn = {
      turn: createAcpTurn(`history-${turns.length + 1}`),
      prompt: [],
      events: [],
    };
    turns.push(turn);
    return turn;
  }

  function accept(update: Fields): void {
    if (update['sessionUpdate'] !== 'user_message_chunk') {
      isSpeaking = false;
      const { turn, events } = (current ??= openTurn());
      for (const event of turn.receive(update)) {
        const joined = joinWords(events.at(-1), event);
        if (joined) events.pop();
        events.push(joined ?? event);
      }
      return;
    }
    const id = textOf(update['messageId']);
    const known = id === '' ? (isSpeaking ? current : null) : byMessage.get(id);
    current = known ?? openTurn();
    if (id !== '') byMessage.set(id, current);
    isSpeaking = id === '';
    const content = fieldsOf(update['content']);
    const { audience } = fieldsOf(content['annotations']);
    // Some agents add what they have read for the model.
    if (!Array.isArray(audience) || audience.includes('user')) current.prompt.push(content);
  }

  function read(): AgentHistoryRead {
    const told = turns
      .filter(({ prompt, events }) => prompt.length + events.length > 0)
      .map(({ turn, prompt, events }) => [
        turn.event('turn.started', readPrompt(prompt)),
        ...events,
        ...turn.complete(),
        turn.event('turn.completed', {}),
      ]);
    return joinTurns(told);
  }

  return { accept, read };
}

/** The words, and the files that went along. */
function readPrompt(blocks: readonly Fields[]): ToldPrompt {
  const texts = blocks.filter(({ type }) => type === 'text');
  const files = blocks.filter((block) => !texts.includes(block));
  const references = showAttachments(
    files.map(({ type, name, uri, mimeType, resource }) => {
      const fileName = textOf(name) || path.basename(textOf(uri ?? fieldsOf(resource)['uri']));
      // A picture may be called "image" there, whatever it was called.
      const isName = type !== 'image' || path.extname(fileName) !== '';
      return { mime: textOf(mimeType, 160), name: isName ? fileName : '' };
    }),
  );
  return {
    text: unwrapPrompt(texts.map(contentText).join('')),
    ...(references.length > 0 && { references }),
  };
}

/** Some agents tell an old answer word by word, as it once came. Null when the second goes on with nothing. */
function joinWords(first: AgentEvent | undefined, second: AgentEvent): AgentEvent | null {
  if (first?.type !== 'assistant.delta' || second.type !== first.type || second.itemId !== first.itemId)
    return null;
  const text = first.payload.text + second.payload.text;
  return text.length < MAX_JOINED ? { ...first, payload: { text } } : null;
}
