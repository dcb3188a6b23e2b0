import { createReadStream } from 'node:fs';
import { fieldsOf, parseFields, type Fields } from '#shared/fields.ts';
import type { AgentReportedEvent } from '../../domain/session-actor.ts';
import { recordsOf, textOf } from '../../protocols/agent-records.ts';
import { unwrapPrompt } from '../../security/prompt-wrapping.ts';
import { createLineReader } from '../../transports/line-reader.ts';
import { MAX_HISTORY_EVENTS, type AgentHistoryRead } from '../history-port.ts';
import { resultText } from './claude-tools.ts';
import { createClaudeTurn } from './claude-turn.ts';

/*
 * Claude Code keeps each conversation as a file of lines, in a folder for each project. They are only read here. A line
 * names the one before it: where the user went back and said something else, the lines form a tree.
 */

const MAX_LINE = 64 * 1024 * 1024;
const INTERRUPTED = '[Request interrupted by user';

export async function readClaudeHistory(file: string, providerSessionId: string): Promise<AgentHistoryRead> {
  const turns = splitTurns(currentBranch(await readRows(file)));
  const told = turns.map((rows) => tellTurn(rows, providerSessionId));
  let count = told.reduce((sum, events) => sum + events.length, 0);
  const isCut = count > MAX_HISTORY_EVENTS;
  while (count > MAX_HISTORY_EVENTS) count -= told.shift()?.length ?? count;
  return {
    providerSessionId,
    events: told.flat(),
    coverage: isCut ? 'partial' : 'complete',
    reason: isCut ? 'read-limit' : null,
  };
}

async function readRows(file: string): Promise<Fields[]> {
  const rows: Fields[] = [];
  const read = createLineReader({
    maxBytes: MAX_LINE,
    onLine(line) {
      const row = line.includes('"uuid"') ? parseFields(line) : null;
      if (row && row['isSidechain'] !== true) rows.push(row);
    },
    onOverflow() {
      throw new Error('The saved Claude Code session has a line larger than the safety limit.');
    },
  });
  for await (const chunk of createReadStream(file, { highWaterMark: 1024 * 1024 })) read(chunk as Buffer);
  read(Buffer.from('\n')); // the last line may still be written
  return rows;
}

/** What leads to the newest message. Tools that ran side by side are branches too, and belong to it. */
function currentBranch(rows: readonly Fields[]): readonly Fields[] {
  const byId = new Map(rows.map((row) => [row['uuid'], row]));
  const kept = new Set<unknown>();
  let row = rows.findLast(({ type }) => type === 'user' || type === 'assistant');
  while (row && !kept.has(row['uuid'])) {
    kept.add(row['uuid']);
    row = byId.get(row['parentUuid'] ?? row['logicalParentUuid']);
  }
  return rows.filter((each) => {
    if (promptOf(each) === null && kept.has(each['parentUuid'])) kept.add(each['uuid']);
    return kept.has(each['uuid']);
  });
}

/** The user's own words; null for all else that stands under the user's name. */
export function promptOf({ type, message, origin, isMeta, isCompactSummary }: Fields): string | null {
  const { kind = 'human' } = fieldsOf(origin);
  if (type !== 'user' || isMeta === true || isCompactSummary === true || kind !== 'human') return null;
  const { content } = fieldsOf(message);
  if (recordsOf(content).some((part) => part['type'] === 'tool_result')) return null;
  const text =
    typeof content === 'string'
      ? content
      : resultText(recordsOf(content).filter((part) => part['type'] === 'text'));
  if (text.startsWith(INTERRUPTED) || text.startsWith('<local-command-')) return null;
  const command = /^<command-name>(.*?)<\/command-name>/su.exec(text)?.[1];
  if (command === undefined) return unwrapPrompt(text);
  const args = /<command-args>(.*?)<\/command-args>/su.exec(text)?.[1] ?? '';
  return `${command} ${args}`.trim();
}

/** A run that Claude Code began by itself is a turn without a prompt, as it was when it happened. */
function splitTurns(rows: readonly Fields[]): readonly (readonly Fields[])[] {
  const turns: Fields[][] = [];
  for (const row of rows) {
    const isOwnRun = row['type'] === 'user' && fieldsOf(row['origin'])['kind'] === 'task-notification';
    if (promptOf(row) !== null || isOwnRun || turns.length === 0) turns.push([]);
    turns.at(-1)?.push(row);
  }
  return turns.filter((turn) => turn.some(({ type }) => type === 'user' || type === 'assistant'));
}

function tellTurn(rows: readonly Fields[], providerSessionId: string): AgentReportedEvent[] {
  const [first] = rows;
  const turn = createClaudeTurn(`claude:history:${textOf(first?.['uuid'], 160)}`, providerSessionId);
  const restored = (events: readonly AgentReportedEvent[], { timestamp }: Fields) =>
    events.map((event) => ({
      ...event,
      payload: { ...event.payload, restored: true },
      ...(textOf(timestamp) !== '' && { emittedAt: textOf(timestamp) }),
    }));
  const prompt = (first && promptOf(first)) ?? '';
  const started = restored([turn.event('turn.started', { status: 'running', prompt })], first ?? {});
  const said = rows.flatMap((row) => {
    const { message, toolUseResult, isApiErrorMessage, content, uuid } = row;
    if (isInterruption(row)) turn.interrupt();
    const output = /^<local-command-stdout>(.*)<\/local-command-stdout>$/su.exec(textOf(content))?.[1];
    const told =
      row['type'] === 'system' && output
        ? { type: 'assistant', message: { id: uuid, content: [{ type: 'text', text: output }] } }
        : {
            type: row['type'],
            message,
            tool_use_result: toolUseResult,
            ...(isApiErrorMessage === true && { error: 'api_error' }),
          };
    return restored(turn.receive(told), row);
  });
  const end = turn.settle().filter(({ type }) => type !== 'provider.error');
  return [...started, ...said, ...restored(end, rows.at(-1) ?? {})];
}

function isInterruption({ type, message }: Fields): boolean {
  return type === 'user' && resultText(fieldsOf(message)['content']).startsWith(INTERRUPTED);
}
