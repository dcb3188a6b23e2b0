import { createReadStream } from 'node:fs';
import { readdir } from 'node:fs/promises';
import path from 'node:path';
import { fieldsOf, parseFields, type Fields } from '#shared/fields.ts';
import type { AgentEvent, ToldPrompt } from '../../agent-events/agent-event.ts';
import { allowMissing } from '../../../files/allow-missing.ts';
import { recordsOf, showAttachments, textOf } from '../../protocols/agent-records.ts';
import { unwrapPrompt } from '../../security/prompt-wrapping.ts';
import { createLineReader } from '../../transports/line-reader.ts';
import { joinTurns, type AgentHistoryRead } from '../agent-history.ts';
import { resultText, type ClaudeTool } from './claude-tools.ts';
import { createClaudeTurn } from './claude-turn.ts';

/*
 * Claude Code keeps each conversation as a file of lines, in a folder for each project. They are only read here. A line
 * names the one before it: where the user went back and said something else, the lines form a tree. What its helpers did
 * lies in files of their own, and earlier lay among the rest.
 */

const MAX_LINE = 64 * 1024 * 1024;
const INTERRUPTED = '[Request interrupted by user';
/** Claude Code writes it itself where an answer never came. */
const UNANSWERED = 'No response requested.';

export async function readClaudeHistory(file: string): Promise<AgentHistoryRead> {
  const rows = await readRows(file);
  const helpers = [...rows.filter(isOfHelper), ...(await readHelperRows(file))];
  const turns = splitTurns(mergeByTime(currentBranch(rows.filter((row) => !isOfHelper(row))), helpers));
  const tools = new Map<string, ClaudeTool>();
  return joinTurns(turns.map((turn) => tellTurn(turn, tools)));
}

async function readRows(file: string): Promise<Fields[]> {
  const rows: Fields[] = [];
  const read = createLineReader({
    maxBytes: MAX_LINE,
    onLine(line) {
      const row = line.includes('"uuid"') ? parseFields(line) : null;
      if (typeof row?.['uuid'] === 'string') rows.push(row);
    },
    onOverflow() {
      throw new Error('The saved Claude Code session has a line larger than the safety limit.');
    },
  });
  for await (const chunk of createReadStream(file, { highWaterMark: 1024 * 1024 })) read(chunk as Buffer);
  read(Buffer.from('\n')); // the last line may still be written
  return rows;
}

async function readHelperRows(file: string): Promise<readonly Fields[]> {
  const folder = path.join(path.dirname(file), path.basename(file, '.jsonl'), 'subagents');
  const names = ((await readdir(folder).catch(allowMissing)) ?? []).filter((name) => name.endsWith('.jsonl'));
  const rows = await Promise.all(names.map((name) => readRows(path.join(folder, name))));
  return rows.flat().filter(({ type }) => type === 'user' || type === 'assistant');
}

function isOfHelper({ isSidechain }: Fields): boolean {
  return isSidechain === true;
}

/** What helpers did stands where it happened; the others keep their order, which their times do not always have. */
function mergeByTime(rows: readonly Fields[], helpers: readonly Fields[]): readonly Fields[] {
  const timeOf = ({ timestamp }: Fields) => textOf(timestamp);
  const waiting = helpers.toSorted((one, other) => timeOf(one).localeCompare(timeOf(other)));
  const merged = rows.flatMap((row) => {
    const next = waiting.findIndex((helper) => timeOf(helper) > timeOf(row));
    return [...waiting.splice(0, next < 0 ? waiting.length : next), row];
  });
  return [...merged, ...waiting];
}

/** What leads to the newest message. Tools that ran side by side are branches too, and belong to it. */
function currentBranch(rows: readonly Fields[]): readonly Fields[] {
  const byId = new Map(rows.map((row) => [row['uuid'], row]));
  const kept = new Set<unknown>();
  const isSaid = (row: Fields) =>
    row['type'] === 'user' || row['type'] === 'assistant' || promptOf(row) !== null;
  let row = rows.findLast(isSaid);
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
export function promptOf(row: Fields): string | null {
  const content = promptContentOf(row);
  if (content === null || recordsOf(content).some((part) => part['type'] === 'tool_result')) return null;
  const text =
    typeof content === 'string'
      ? content
      : resultText(recordsOf(content).filter((part) => part['type'] === 'text'));
  if (text.startsWith(INTERRUPTED) || text.startsWith('<local-command-')) return null;
  if (!text.startsWith('<command-')) return unwrapPrompt(text);
  const partOf = (name: string) => text.split(`<command-${name}>`)[1]?.split(`</command-${name}>`)[0] ?? '';
  return `${partOf('name')} ${partOf('args')}`.trim();
}

function promptContentOf(row: Fields): unknown {
  const { type, message, origin, isMeta, isCompactSummary } = row;
  if (isOfHelper(row)) return null;
  if (type === 'attachment') {
    // It came during a run that Claude Code had begun by itself.
    const { type: kind, commandMode = 'prompt', prompt } = fieldsOf(row['attachment']);
    return kind === 'queued_command' && commandMode === 'prompt' ? prompt : null;
  }
  const { kind = 'human' } = fieldsOf(origin);
  if (type !== 'user' || isMeta === true || isCompactSummary === true || kind !== 'human') return null;
  return fieldsOf(message)['content'];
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

function tellTurn(rows: readonly Fields[], tools: Map<string, ClaudeTool>): AgentEvent[] {
  const [first = {}] = rows;
  const turn = createClaudeTurn(`claude:${textOf(first['uuid'], 160)}`, tools);
  const said = rows.flatMap((row) => {
    if (isUnanswered(row)) return [];
    const { message, toolUseResult, isApiErrorMessage, content, uuid } = row;
    if (isInterruption(row)) turn.interrupt();
    const output = /^<local-command-stdout>(.*)<\/local-command-stdout>$/su.exec(textOf(content))?.[1];
    const told =
      row['type'] === 'system' && output
        ? { type: 'assistant', message: { id: uuid, content: [{ type: 'text', text: output }] } }
        : {
            type: row['type'],
            subtype: row['subtype'],
            message,
            parent_tool_use_id: isOfHelper(row) ? 'helper' : null,
            tool_use_result: toolUseResult,
            ...(isApiErrorMessage === true && { error: 'api_error' }),
          };
    return turn.receive(told);
  });
  return [turn.event('turn.started', sentWith(first)), ...said, ...turn.settle()];
}

function sentWith(row: Fields): Partial<ToldPrompt> {
  const text = promptOf(row);
  if (text === null) return {};
  const pictures = recordsOf(promptContentOf(row)).filter(({ type }) => type === 'image');
  const references = showAttachments(
    pictures.map(({ source }) => ({ mime: textOf(fieldsOf(source)['media_type'], 160) })),
  );
  return { text, ...(references.length > 0 && { references }) };
}

function isUnanswered({ message }: Fields): boolean {
  const { model, content } = fieldsOf(message);
  return model === '<synthetic>' && resultText(content) === UNANSWERED;
}

function isInterruption({ type, message }: Fields): boolean {
  return type === 'user' && resultText(fieldsOf(message)['content']).startsWith(INTERRUPTED);
}
