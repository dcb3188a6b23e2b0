import type { AgentFileChangeEvidence } from '#shared/agents/contract/agent-event.ts';
import { fieldsOf, isFields, type Fields } from '#shared/fields.ts';
import { createAgentFileChangeEvidence } from '../../agent-events/file-change-evidence.ts';
import { recordsOf, textOf } from '../agent-records.ts';
import { contentText } from './pi-dialect.ts';

/* What Pi's tools do, in the words of a conversation. */

export interface PiTool {
  readonly name: string;
  readonly args: Fields;
  /** What it has said so far. */
  readonly output: string;
}

const ALIASES: Readonly<Record<string, string>> = {
  shell: 'bash',
  powershell: 'bash',
  multiedit: 'edit',
  list: 'ls',
  search: 'grep',
};
const KINDS: Readonly<Record<string, string>> = {
  bash: 'command',
  read: 'read',
  find: 'search',
  grep: 'search',
  ls: 'search',
  edit: 'file-change',
  write: 'file-change',
};

export function canonicalTool(name: string): string {
  const plain = name.toLowerCase().replaceAll(/[\s_-]+/g, '');
  return ALIASES[plain] ?? (plain || 'tool');
}

export function pathOf(args: Fields): string {
  return textOf(args['path'] || args['filePath'] || args['file_path']);
}

export function toolPayload({ name, args }: PiTool, status: string, result?: unknown) {
  const tool = canonicalTool(name);
  const command = textOf(args['command']);
  const path = pathOf(args);
  const label =
    tool === 'bash' ? command.slice(0, 240) || 'Run command' : [name || 'Tool', path].join(' ').trim();
  const changes = tool === 'edit' || tool === 'write' ? changesOf(tool, args, path, result) : null;
  return {
    tool,
    kind: KINDS[tool] ?? 'tool',
    label,
    status,
    input: args,
    path: path || null,
    command: command || null,
    ...(changes && { changes }),
  };
}

/** What the tool says that it did, else what it was asked to do. */
function changesOf(tool: string, args: Fields, path: string, result: unknown): AgentFileChangeEvidence[] {
  const diff = nativeDiff(fieldsOf(fieldsOf(result)['details']));
  if (diff !== null) return createAgentFileChangeEvidence([{ path, diff, basis: 'native' }]);
  const edits = args['edits'];
  return createAgentFileChangeEvidence([
    {
      path,
      before: args['oldText'],
      after: tool === 'write' ? args['content'] : args['newText'],
      fragments: Array.isArray(edits)
        ? recordsOf(edits).map(({ oldText, newText }) => ({ before: oldText, after: newText }))
        : undefined,
      scope: 'fragment',
      basis: 'request',
    },
  ]);
}

const NUMBERED_LINE = /^([ +-])\s*\d+ (.*)$/;

/** Pi numbers the lines of its diffs for people; here they are put back into the common form. */
function nativeDiff({ patch, diff }: Fields): string | null {
  if (typeof patch === 'string') return patch;
  if (typeof diff !== 'string') return null;
  if (/^@@(?:\s|$)/m.test(diff) || !/^[+-]\s*\d+ /m.test(diff)) return diff;
  return diff
    .split(/\r?\n/)
    .map((line) => (/^\s+\.\.\.$/.test(line) ? '@@' : line.replace(NUMBERED_LINE, '$1$2')))
    .join('\n');
}

export function resultText(result: unknown): string {
  return isFields(result) ? contentText(result['content']) : contentText(result);
}
