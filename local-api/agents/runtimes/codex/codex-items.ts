/*
 * Translates single Codex items into the events that a conversation shows. Messages become events
 * of their own once they are over, while plans, thoughts and tools become activities that are told
 * under the item's id as running and later as ended. Tools go through one table that yields only
 * what differs from a common default. File changes and prompts have exported helpers, since other
 * code needs them without the surrounding event.
 */
import { basename } from 'node:path';
import { fieldsOf, isFields, listOf, type Fields } from '#shared/fields.ts';
import type { AgentFileChange } from '#shared/agents/contract/display.ts';
import type { AgentEvent, TellEvent, ToldActivity, ToldPrompt } from '../../agent-events/agent-event.ts';
import { describeFileChanges, type ToldFileChange } from '../../agent-events/file-changes.ts';
import { recordsOf, showAttachments, textOf } from '../../protocols/agent-records.ts';
import { unwrapPrompt } from '../../security/prompt-wrapping.ts';
import { commandInShell } from './shell-command.ts';

/* A thread of Codex consists of items: what was said, and what was done. Live and restored ones look the same. */

/** A thought has several parts, each with its own summary. */
export function thoughtId(itemId: string | null, index: unknown): string {
  // Thought `r1` with index 2 becomes `r1:2`. A missing index counts as 0.
  return `${itemId}:${Number(index ?? 0)}`;
}

/**
 * `isOver` says whether the item has ended. The same item may come twice, first running and then
 * over, under the same id.
 */
export function tellCodexItem(item: Fields, isOver: boolean, event: TellEvent): AgentEvent[] {
  const itemId = textOf(item['id']) || null;
  const status = isOver ? 'completed' : 'running';
  switch (item['type']) {
    case 'userMessage': {
      const clientUserMessageId = textOf(item['clientId']);
      // Told only at the end, so that a message does not appear twice. The client's id goes along
      // beside the prompt's text.
      return isOver ? [event('user.message', { ...codexPrompt(item), clientUserMessageId }, itemId)] : [];
    }
    case 'agentMessage':
      return isOver ? [event('assistant.completed', { text: textOf(item['text'], Infinity) }, itemId)] : [];
    case 'plan':
      return [event('activity.updated', { kind: 'plan', status, output: textOf(item['text']) }, itemId)];
    case 'reasoning':
      // The position in the list is the index of the part, so each part keeps its own row. A
      // thought without summaries gives no event.
      return listOf(item['summary']).map((summary, index) => {
        const thought = { kind: 'reasoning', status, output: textOf(summary) } as const;
        return event('activity.updated', thought, thoughtId(itemId, index));
      });
    default: {
      // Whatever has no case above is either a tool or is left out.
      const activity = activityOf(item, isOver);
      return activity ? [event('activity.updated', activity, itemId)] : [];
    }
  }
}

/** The user's own words, and the pictures that went along. */
export function codexPrompt({ content }: Fields): ToldPrompt {
  // Texts and pictures come mixed in one list. The texts are joined by line breaks before the
  // wrapping is removed, as it may reach over several parts.
  const parts = recordsOf(content);
  const texts = parts.map(({ type, text }) => (type === 'text' ? textOf(text, Infinity) : ''));
  const pictures = parts.filter(({ type }) => type === 'localImage' || type === 'image');
  const references = showAttachments(
    pictures.map(({ path, url }) => ({
      mime: /^data:([\w/+.-]+)/u.exec(textOf(url, 200))?.[1] ?? '',
      name: basename(textOf(path)),
    })),
  );
  // `references` is left out altogether when there are no pictures.
  return {
    text: unwrapPrompt(texts.filter((text) => text !== '').join('\n')),
    ...(references.length > 0 && { references }),
  };
}

/** Null for what newer versions have, and nobody needs to see. */
function activityOf(item: Fields, isOver: boolean): ToldActivity | null {
  const tool = toolOf(item);
  if (!tool) return null;
  const { durationMs, status } = item;
  // `false` adds nothing when spread, so an unknown duration leaves no field.
  const took = typeof durationMs === 'number' && { durationMs };
  // The order matters: the defaults come first, so that the tool's own kind, label and output
  // replace them.
  return { kind: 'tool', label: '', output: '', status: statusOf(status, isOver), ...took, ...tool };
}

/**
 * Null means that the item gets no row. Fields that are not returned keep the defaults of the
 * caller.
 */
function toolOf(item: Fields): Partial<ToldActivity> | null {
  switch (item['type']) {
    case 'commandExecution': {
      // The label and the command are both taken from the unwrapped form, so that the row does not
      // show the shell around it.
      const command = commandInShell(textOf(item['command']));
      const output = textOf(item['aggregatedOutput'], Infinity);
      return { kind: 'command', tool: 'bash', label: command || 'Command', command, output };
    }
    case 'fileChange': {
      const changes = codexChanges(item['changes']);
      const [first] = changes;
      // One change is named by its path, several by their number, as in `Edit 3 files`.
      const label = changes.length === 1 ? `Edit ${first?.path}` : `Edit ${changes.length} files`;
      // One that came to nothing leaves no row.
      return first ? { kind: 'file-change', tool: 'edit', label, changes } : null;
    }
    case 'mcpToolCall':
    case 'dynamicToolCall': {
      const name = textOf(item['tool']) || 'tool';
      // Tools of a server carry its name, as in `shop.search`, since two servers may have tools of
      // the same name.
      const label = item['type'] === 'mcpToolCall' ? `${textOf(item['server'])}.${name}` : name;
      const input = fieldsOf(item['arguments']);
      // `tool` is trimmed and in small letters for comparing, while the label keeps the spelling
      // that Codex gave.
      return { tool: name.trim().toLowerCase(), label, input, output: resultText(item) };
    }
    case 'webSearch': {
      const query = textOf(item['query']);
      return { tool: 'websearch', label: query || 'Web search', input: { query } };
    }
    case 'imageView': {
      const path = textOf(item['path']) || null;
      return { tool: 'read', label: `Viewed ${path ?? 'image'}`, path };
    }
    case 'collabAgentToolCall': {
      const prompt = textOf(item['prompt']);
      // An empty prompt leaves the input out instead of showing an empty one.
      return { tool: 'agent', label: textOf(item['tool']) || 'agent', ...(prompt && { input: { prompt } }) };
    }
    case 'contextCompaction':
      return { tool: 'compaction', label: 'Compacted context' };
    default:
      return null;
  }
}

function statusOf(status: unknown, isOver: boolean): ToldActivity['status'] {
  // An item told as over may still have the status `inProgress`, and then it goes on as running.
  if (!isOver || status === 'inProgress') return 'running';
  // `declined` becomes `cancelled`. A missing or unknown status counts as completed, as some items
  // have none.
  return status === 'declined' ? 'cancelled' : status === 'failed' ? 'failed' : 'completed';
}

/** A new file comes as its text, and a changed one as a diff. */
export function codexChanges(changes: unknown): readonly AgentFileChange[] {
  const told = recordsOf(changes).map(({ path, kind: given, diff }): ToldFileChange => {
    // The kind comes as a plain word or as an object such as `{ type: 'update', move_path: … }`.
    const kind = textOf(given) || textOf(fieldsOf(given)['type']);
    if (kind === 'add') return { path, before: '', after: diff };
    // For a deleted file, `diff` holds the former text, so it becomes the side before. Every other
    // kind is passed on as a diff.
    return kind === 'delete' ? { path, before: diff, after: '' } : { path, diff };
  });
  return describeFileChanges(told);
}

function resultText({ result, contentItems, error }: Fields): string {
  const { content } = fieldsOf(result);
  // The result may hold a list of contents, be a single value or be missing, and `flat` brings all
  // of these into one list.
  const parts: readonly unknown[] = [content ?? result, contentItems].flat();
  const texts = parts.map((part) => {
    if (!isFields(part)) return textOf(part, Infinity);
    // An embedded resource keeps its text one level deeper.
    const text = part['text'] ?? fieldsOf(part['resource'])['text'];
    // What has no text leaves a mark of its type, such as `[image]`, so that the output does not
    // look empty.
    return typeof text === 'string' ? text : `[${textOf(part['type']) || 'result'}]`;
  });
  // The error is either a text or an object with a message. It comes last, after whatever the tool
  // had already returned.
  const failure = textOf(error) || textOf(fieldsOf(error)['message']);
  return [...texts, failure].filter((text) => text !== '').join('\n');
}
