import { basename } from 'node:path';
import { fieldsOf, isFields, type Fields } from '#shared/fields.ts';
import type { AgentFileChangeEvidence } from '#shared/agents/contract/agent-event.ts';
import { createAgentFileChangeEvidence } from '../../agent-events/file-change-evidence.ts';
import type { AgentReportedEvent } from '../../domain/session-actor.ts';
import { recordsOf, showAttachments, textOf } from '../../protocols/agent-records.ts';
import { unwrapPrompt } from '../../security/prompt-wrapping.ts';
import { commandInShell } from './shell-command.ts';

/* A thread of Codex consists of items: what was said, and what was done. Live and restored ones look the same. */

const MAX_OUTPUT = 32_768;
const MAX_PROMPT = 128 * 1024;

type Phase = 'started' | 'completed';

interface ItemPlace {
  readonly threadId: string;
  readonly turnId: string | null;
}

export function tellCodexItem(item: Fields, phase: Phase, place: ItemPlace): AgentReportedEvent[] {
  const { threadId: providerSessionId, turnId } = place;
  const itemId = textOf(item['id']) || null;
  const event = (type: AgentReportedEvent['type'], payload: object): AgentReportedEvent => ({
    type,
    providerSessionId,
    turnId,
    itemId,
    payload: { ...payload },
  });
  const isOver = phase === 'completed';
  switch (item['type']) {
    case 'userMessage': {
      const clientUserMessageId = textOf(item['clientId']) || undefined;
      const { prompt: text, ...files } = codexPrompt(item);
      return isOver ? [event('user.message', { text, ...files, clientUserMessageId })] : [];
    }
    case 'agentMessage':
      return isOver ? [event('assistant.completed', { text: textOf(item['text'], Infinity) })] : [];
    case 'plan':
      return [
        event('plan.updated', { text: textOf(item['text']), completed: isOver, updateMode: 'replace' }),
      ];
    case 'reasoning':
      return (Array.isArray(item['summary']) ? item['summary'] : []).map((delta: unknown, summaryIndex) =>
        event('reasoning.summary.delta', {
          delta: textOf(delta),
          summaryIndex,
          completed: isOver,
          updateMode: 'replace',
        }),
      );
    default: {
      const tool = toolOf(item, isOver);
      if (!tool) return []; // what newer versions have, and nobody needs to see
      const { changes, status } = tool;
      const output = isOver ? endOf(textOf(item['aggregatedOutput'], Infinity)) : '';
      return [
        ...(output === '' ? [] : [event('command.output.delta', { delta: output, updateMode: 'replace' })]),
        event(isOver ? 'tool.completed' : 'tool.started', tool),
        ...(changes ? [event('file.change.updated', { changes, status })] : []),
      ];
    }
  }
}

/** The user's own words, and the pictures that went along. */
export function codexPrompt({ content }: Fields) {
  const parts = recordsOf(content);
  const texts = parts.map(({ type, text }) => (type === 'text' ? textOf(text, Infinity) : ''));
  const pictures = parts.filter(({ type }) => type === 'localImage' || type === 'image');
  const referenceDisplays = showAttachments(
    pictures.map(({ path, url }) => ({
      mime: /^data:([\w/+.-]+)/u.exec(textOf(url, 200))?.[1] ?? '',
      name: basename(textOf(path)),
    })),
  );
  return {
    prompt: unwrapPrompt(texts.filter((text) => text !== '').join('\n')).slice(0, MAX_PROMPT),
    ...(referenceDisplays.length > 0 && { referenceDisplays }),
  };
}

interface ToolPayload {
  readonly kind: string;
  readonly tool: string;
  readonly label: string;
  readonly input: unknown;
  readonly status: string;
  readonly command?: string;
  readonly cwd?: string | null;
  readonly path?: string | null;
  readonly changes?: AgentFileChangeEvidence[];
  readonly exitCode?: number | null;
  readonly durationMs?: number | null;
  readonly result?: string;
}

function toolOf(item: Fields, isOver: boolean): ToolPayload | null {
  const durationMs = numberOf(item['durationMs']);
  const status = statusOf(item['status'], isOver);
  switch (item['type']) {
    case 'commandExecution': {
      const command = commandInShell(textOf(item['command']));
      const cwd = textOf(item['cwd']) || null;
      return {
        kind: 'command',
        tool: 'bash',
        label: command || 'Command',
        command,
        cwd,
        input: { command, cwd },
        status,
        exitCode: numberOf(item['exitCode']),
        durationMs,
      };
    }
    case 'fileChange': {
      const changes = codexChanges(item['changes']);
      const path = changes.length === 1 ? (changes[0]?.path ?? null) : null;
      const label = path === null ? `Edit ${changes.length || ''} files`.replace('  ', ' ') : `Edit ${path}`;
      return { kind: 'file-change', tool: 'edit', label, changes, path, input: null, status };
    }
    case 'mcpToolCall':
    case 'dynamicToolCall': {
      const name = textOf(item['tool']) || 'tool';
      const isMcp = item['type'] === 'mcpToolCall';
      return {
        kind: isMcp ? 'mcp' : 'tool',
        tool: name.trim().toLowerCase(),
        label: isMcp ? `${textOf(item['server'])}.${name}` : name,
        input: item['arguments'] ?? null,
        status,
        durationMs,
        ...(isOver && { result: endOf(resultText(item)) }),
      };
    }
    case 'webSearch': {
      const query = textOf(item['query']);
      return {
        kind: 'search',
        tool: 'websearch',
        label: query || 'Web search',
        input: { query },
        status,
      };
    }
    case 'imageView': {
      const path = textOf(item['path']) || null;
      return {
        kind: 'read',
        tool: 'read',
        label: `Viewed ${path ?? 'image'}`,
        path,
        input: { path },
        status,
      };
    }
    case 'collabAgentToolCall': {
      const prompt = textOf(item['prompt']);
      const tool = textOf(item['tool']) || 'agent';
      return { kind: 'tool', tool: 'agent', label: tool, input: prompt === '' ? null : { prompt }, status };
    }
    case 'contextCompaction':
      return { kind: 'system', tool: 'compaction', label: 'Compacted context', input: null, status };
    default:
      return null;
  }
}

function statusOf(status: unknown, isOver: boolean): string {
  if (!isOver || status === 'inProgress') return 'running';
  return status === 'declined' ? 'cancelled' : status === 'failed' ? 'failed' : 'completed';
}

/** A new file comes as its text, and a changed one as a diff. */
export function codexChanges(changes: unknown): AgentFileChangeEvidence[] {
  const entries = recordsOf(changes).map(({ path, kind: given, diff }) => {
    const kind = textOf(given) || textOf(fieldsOf(given)['type']) || 'update';
    const place = { path, kind, basis: 'native' } as const;
    if (kind === 'add') return { ...place, before: '', after: diff };
    return kind === 'delete' ? { ...place, before: diff, after: '' } : { ...place, diff };
  });
  return createAgentFileChangeEvidence(entries);
}

function resultText({ result, contentItems, error }: Fields): string {
  const { content } = fieldsOf(result);
  const parts: readonly unknown[] = [content ?? result, contentItems].flat();
  const texts = parts.map((part) => {
    if (!isFields(part)) return textOf(part, Infinity);
    const text = part['text'] ?? fieldsOf(part['resource'])['text'];
    return typeof text === 'string' ? text : `[${textOf(part['type']) || 'result'}]`;
  });
  const failure = textOf(error) || textOf(fieldsOf(error)['message']);
  return [...texts, failure].filter((text) => text !== '').join('\n');
}

function endOf(text: string): string {
  return text.slice(-MAX_OUTPUT);
}

function numberOf(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value) ? value : null;
}
