import type { AgentActivity, AgentFileChange } from '#shared/agents/contract/display.ts';
import { isNothing, isOpaqueId } from '#shared/agents/contract/validation.ts';
import { fieldsOf, isFields, type Fields } from '#shared/fields.ts';
import { eventsOfTurn, type AgentEvent } from '../../agent-events/agent-event.ts';
import { describeFileChanges, type ToldFileChange } from '../../agent-events/file-changes.ts';
import { createCallIds, PLAN, planOf, recordsOf, textOf, THINKING } from '../agent-records.ts';

/*
 * Turns what an agent reports of one turn into the events of a conversation. What a model thinks stays with it: only that
 * it thinks is told.
 */

/** What OpenCode's model reads then. */
const REFUSAL = 'The user rejected permission to use this specific tool call.';
const MAX_ANSWER = 512 * 1024;
const MAX_ENTRIES = 100;
const MAX_LABEL = 300;
const MAX_COMMAND = 8_192;

interface Tool {
  readonly status: AgentActivity['status'];
  readonly kind: 'command' | 'file-change' | 'tool';
  /** What it does, in a word. */
  readonly tool: string;
  readonly title: string;
  readonly input: Fields;
  readonly output: string;
  /** Of all files that it is about, as far as the agent has said. */
  readonly paths: readonly string[];
  readonly changes: readonly AgentFileChange[];
}

const NEW_TOOL: Tool = {
  status: 'running',
  kind: 'tool',
  tool: 'tool',
  title: 'Tool',
  input: {},
  output: '',
  paths: [],
  changes: [],
};
/** Of the protocol's own; all others are tools. */
const KINDS: ReadonlyMap<string, Tool['kind']> = new Map([
  ['execute', 'command'],
  ['edit', 'file-change'],
  ['delete', 'file-change'],
  ['move', 'file-change'],
]);

export type AcpTurn = ReturnType<typeof createAcpTurn>;

export function createAcpTurn(turnId: string) {
  const event = eventsOfTurn(turnId);
  const answers = new Map<string, string>();
  const thoughts = new Set<string>();
  const tools = new Map<string, Tool>();
  const toolIdOf = createCallIds();

  const itemOf = (kind: string, id: unknown) => (isOpaqueId(id) ? id : `${kind}:${turnId}`);

  function receive(update: Fields): AgentEvent[] {
    switch (update['sessionUpdate']) {
      case 'agent_message_chunk': {
        const text = contentText(update['content']);
        if (text === '') return [];
        const id = itemOf('assistant', update['messageId']);
        const said = answers.get(id) ?? '';
        if (said.length < MAX_ANSWER) answers.set(id, (said + text).slice(0, MAX_ANSWER));
        return [event('assistant.delta', { text }, id)];
      }
      case 'agent_thought_chunk': {
        const id = itemOf('reasoning', update['messageId']);
        if (thoughts.has(id)) return [];
        thoughts.add(id);
        return [event('activity.updated', THINKING, id)];
      }
      case 'tool_call':
      case 'tool_call_update':
        return updateTool(update);
      case 'plan':
        return [event('activity.updated', planOf(update['entries']), PLAN)];
      case 'session_info_update':
        return [event('session.updated', { title: textOf(update['title'], 300) })];
      default:
        return [];
    }
  }

  /** An update is a patch: what it does not say stays as it was. */
  function updateTool(update: Fields): AgentEvent[] {
    const id = toolIdOf(update['toolCallId']);
    const call = patchTool(tools.get(id) ?? NEW_TOOL, update);
    tools.set(id, call);
    const { kind, tool, title, status, input, paths, changes, output } = call;
    if (Array.isArray(input['todos'])) {
      const plan = planOf(input['todos']); // some agents write it with a tool
      return plan.steps.length > 0 ? [event('activity.updated', plan, PLAN)] : [];
    }
    const isCommand = kind === 'command';
    const activity = {
      kind,
      tool,
      label: title.slice(0, MAX_LABEL),
      status,
      input,
      path: paths[0] ?? null,
      command: isCommand ? (commandOf(input) ?? title).slice(0, MAX_COMMAND) : null,
      ...(changes.length > 0 && { changes }),
      // That a file was changed shows in its changes.
      output: kind === 'file-change' && status !== 'failed' ? '' : output,
    } as const;
    return [event('activity.updated', activity, id)];
  }

  return {
    turnId,
    event,
    receive,
    /** What is known of a call, with all that was said of it before. */
    callOf(id: unknown): { readonly itemId: string; readonly call: Tool } {
      const itemId = toolIdOf(id);
      return { itemId, call: tools.get(itemId) ?? NEW_TOOL };
    },
    /** The answers as they are in the end. The last one may have become too long for the model. */
    complete: (isCut = false) =>
      [...answers].map(([id, text], index) => {
        const truncated = isCut && index === answers.size - 1;
        return event('assistant.completed', { text, ...(truncated && { truncated }) }, id);
      }),
  };
}

function patchTool(old: Tool, update: Fields): Tool {
  const { title, status, rawInput, rawOutput, content, locations } = update;
  const toldKind = textOf(update['kind']);
  // So OpenCode asks whether a call may go beyond the project, be it to read there or to write.
  const protocolKind = toldKind === 'other' && old !== NEW_TOOL ? '' : toldKind;
  const kind = protocolKind === '' ? old.kind : (KINDS.get(protocolKind) ?? 'tool');
  const name = typeof title === 'string' ? title : old.title;
  const input = isFields(rawInput) ? rawInput : isNothing(rawInput) ? old.input : { value: rawInput };
  const given = recordsOf(content).slice(0, MAX_ENTRIES);
  const diffs = given.filter(({ type }) => type === 'diff');
  const places = recordsOf(locations).slice(0, MAX_ENTRIES);
  const named = [...places.map(({ path }) => path), input['path'], input['file_path'], input['filePath']];
  const paths = pathsIn(named);
  // Some agents name the file of a change nowhere else.
  const changed = pathsIn(diffs.map(({ path }) => path));
  const isSame = isNothing(content) && isNothing(rawOutput);
  const output = isSame ? old.output : outputOf(given, rawOutput);
  const isRefused = status === 'failed' && output.startsWith(REFUSAL);
  return {
    kind,
    title: name,
    input,
    // An update that says nothing of its kind is about the same tool.
    tool: (protocolKind === '' && old !== NEW_TOOL ? null : toolOf(protocolKind, name, input)) ?? old.tool,
    status: isRefused ? 'cancelled' : statusOf(status, old.status),
    paths: [paths, old.paths, changed].find((each) => each.length > 0) ?? [],
    output: isRefused ? '' : output,
    changes:
      diffs.length > 0 ? describeFileChanges(diffs.map(changeOf)) : askedChanges(kind, paths, input, old),
  };
}

function pathsIn(given: readonly unknown[]): readonly string[] {
  return [...new Set(given.map((each) => textOf(each, 4_096)))].filter((each) => each !== '');
}

function statusOf(status: unknown, old: Tool['status']): Tool['status'] {
  if (status === 'completed' || status === 'failed') return status;
  return isNothing(status) ? old : 'running'; // null says "as before"
}

function changeOf({ path, oldText, newText }: Fields): ToldFileChange {
  return { path, before: oldText ?? '', after: newText };
}

/** Until the agent says what it has changed, what it was asked to write. */
function askedChanges(kind: string, [path]: readonly string[], input: Fields, old: Tool): Tool['changes'] {
  const { old_string, oldString, oldText, new_string, newString, newText, content } = input;
  const after = content ?? new_string ?? newString ?? newText;
  if (kind !== 'file-change' || old.changes.length > 0 || typeof after !== 'string') return old.changes;
  return describeFileChanges([{ path, before: old_string ?? oldString ?? oldText, after }]);
}

/** As one would type it. Some agents give it as a list of words, or its words apart. */
export function commandOf({ command, args }: Fields): string | null {
  const words = [command, args].flat().filter((word) => typeof word === 'string');
  if (words.length === 0) return null;
  if (words.length === 1) return words[0]!.trim() === '' ? null : words[0]!;
  const quote = (word: string) =>
    /^[\w@%+=:,./-]+$/u.test(word) ? word : `'${word.replaceAll("'", String.raw`'\''`)}'`;
  const [first = '', ...others] = words;
  return [typeof command === 'string' ? first : quote(first), ...others.map(quote)].join(' ');
}

function toolOf(kind: string, title: string, input: Fields): string | null {
  if (kind === 'edit' && typeof input['content'] === 'string') return 'write';
  return kind !== '' && kind !== 'other' ? kind : (/^[a-z][\w-]*/iu.exec(title.trim())?.[0] ?? null);
}

function outputOf(parts: readonly Fields[], rawOutput: unknown): string {
  const said = parts.map((part) => (part['type'] === 'content' ? contentText(part['content']) : ''));
  const text = said.filter((each) => each !== '').join('\n\n');
  if (text !== '' || isNothing(rawOutput)) return text;
  const { output } = fieldsOf(rawOutput);
  if (typeof output === 'string') return output;
  return typeof rawOutput === 'string' ? rawOutput : JSON.stringify(rawOutput, null, 2);
}

/** Of one block of a message. */
export function contentText(content: unknown): string {
  const { type, text, resource, title, name, uri, mimeType } = fieldsOf(content);
  switch (type) {
    case 'text':
      return textOf(text, Number.POSITIVE_INFINITY);
    case 'resource':
      return textOf(fieldsOf(resource)['text'], MAX_ANSWER);
    case 'resource_link':
      return textOf(title || name || uri, 4_096);
    case 'image':
    case 'audio':
      return `[${type}: ${textOf(uri || mimeType, 4_096)}]`;
    default:
      return '';
  }
}
