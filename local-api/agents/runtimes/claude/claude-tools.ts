import type { AgentFileChangeEvidence } from '#shared/agents/contract/agent-event.ts';
import { fieldsOf, type Fields } from '#shared/fields.ts';
import { createAgentFileChangeEvidence } from '../../agent-events/file-change-evidence.ts';
import { recordsOf, textOf } from '../../protocols/agent-records.ts';

/* What Claude Code's tools do, in the words of a conversation. */

export interface ClaudeTool {
  readonly name: string;
  readonly input: Fields;
}

const ALIASES: Readonly<Record<string, string>> = {
  shell: 'bash',
  multiedit: 'edit',
  notebookedit: 'edit',
  ls: 'list',
  todowrite: 'todo',
  task: 'agent',
  askuserquestion: 'question',
};
const KINDS: Readonly<Record<string, string>> = {
  bash: 'command',
  read: 'read',
  glob: 'search',
  grep: 'search',
  write: 'file-change',
  edit: 'file-change',
};

function canonicalTool(name: string): string {
  const plain = name.toLowerCase().replaceAll(/[\s_-]+/g, '');
  return ALIASES[plain] ?? (plain || 'tool');
}

export function toolKind(name: string): string {
  const tool = canonicalTool(name);
  return KINDS[tool] ?? (tool.includes('web') ? 'network' : 'tool');
}

export function toolPath(input: Fields): string {
  return textOf(input['file_path'] || input['notebook_path'] || input['path']);
}

/** `outcome` is what the tool says that it has done. */
export function toolPayload({ name, input }: ClaudeTool, status: string, outcome?: unknown) {
  const tool = canonicalTool(name);
  const command = textOf(input['command']);
  const path = toolPath(input);
  const label =
    tool === 'bash'
      ? textOf(input['description']) || command.slice(0, 240) || 'Run command'
      : [name || 'Tool', path].join(' ').trim();
  const changes = toolKind(name) === 'file-change' ? changesOf(input, path, fieldsOf(outcome)) : null;
  return {
    tool,
    kind: toolKind(name),
    label,
    status,
    input,
    path: path || null,
    command: command || null,
    ...(changes && { changes }),
  };
}

/** The lines of the file where the tool tells them, else what it was asked to write. */
function changesOf(input: Fields, path: string, { structuredPatch }: Fields): AgentFileChangeEvidence[] {
  const hunks = recordsOf(structuredPatch);
  if (hunks.length > 0) {
    return createAgentFileChangeEvidence([{ path, diff: hunks.map(hunkText).join('\n'), basis: 'native' }]);
  }
  const edits = Array.isArray(input['edits']) ? recordsOf(input['edits']) : undefined;
  return createAgentFileChangeEvidence([
    {
      path,
      before: input['old_string'],
      after: input['content'] ?? input['new_string'] ?? input['new_source'],
      fragments: edits?.map((edit) => ({ before: edit['old_string'], after: edit['new_string'] })),
      scope: 'fragment',
      basis: 'request',
      unknownMultiplicity: [input, ...(edits ?? [])].some((edit) => edit['replace_all'] === true),
    },
  ]);
}

function hunkText({ oldStart, oldLines, newStart, newLines, lines }: Fields): string {
  const texts = Array.isArray(lines) ? lines.filter((line) => typeof line === 'string') : [];
  const [from, length, to, newLength] = [oldStart, oldLines, newStart, newLines].map(Number);
  return [`@@ -${from},${length} +${to},${newLength} @@`, ...texts].join('\n');
}

/** The words of a result, which stand in parts where there are pictures too. */
export function resultText(content: unknown): string {
  if (typeof content === 'string') return content;
  return recordsOf(content)
    .map(({ type, text }) => (type === 'text' ? textOf(text, Number.POSITIVE_INFINITY) : `[${textOf(type)}]`))
    .join('\n');
}
