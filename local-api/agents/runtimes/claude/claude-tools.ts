import { fieldsOf, listOf, type Fields } from '#shared/fields.ts';
import type { ToldActivity } from '../../agent-events/agent-event.ts';
import { describeFileChanges, type ToldFileChange } from '../../agent-events/file-changes.ts';
import { recordsOf, textOf } from '../../protocols/agent-records.ts';

/* What Claude Code's tools do, in the words of a conversation. */

export interface ClaudeTool {
  readonly name: string;
  readonly input: Fields;
}

const EDITS = ['Write', 'Edit', 'MultiEdit', 'NotebookEdit'];
const HELPERS = ['Task', 'Agent'];

/** "notes.add" for the tool "add" of the server "notes"; null for Claude Code's own. */
export function mcpToolName(name: string): string | null {
  const [, server, tool] = /^mcp__(.+?)__(.+)$/su.exec(name) ?? [];
  return tool === undefined ? null : `${server}.${tool}`;
}

export function toolKind(name: string): 'command' | 'file-change' | 'tool' {
  if (name === 'Bash') return 'command';
  return EDITS.includes(name) ? 'file-change' : 'tool';
}

export function isTodoList({ name }: ClaudeTool): boolean {
  return name === 'TodoWrite';
}

export function toolPath(input: Fields): string {
  return textOf(input['file_path'] || input['notebook_path'] || input['path']);
}

/** `outcome` is what the tool says that it has done. */
export function describeTool(
  { name, input }: ClaudeTool,
  status: ToldActivity['status'],
  output = '',
  outcome?: unknown,
): ToldActivity {
  const kind = toolKind(name);
  const isEdit = kind === 'file-change';
  const command = textOf(input['command']);
  const path = toolPath(input);
  const description = textOf(input['description'], 240);
  const label =
    kind === 'command'
      ? description || command.slice(0, 240) || 'Run command'
      : [mcpToolName(name) ?? name, path || (HELPERS.includes(name) && description)]
          .filter(Boolean)
          .join(' ');
  return {
    kind,
    tool: name,
    label,
    status,
    input,
    path: path || null,
    command: command || null,
    ...(isEdit && { changes: describeFileChanges([changeOf(input, path, fieldsOf(outcome))]) }),
    // That a file was changed shows in its changes.
    output: isEdit && status !== 'failed' ? '' : output,
  };
}

/** The lines of the file where the tool tells them, else what it was asked to write. */
function changeOf(input: Fields, path: string, { type, content, structuredPatch }: Fields): ToldFileChange {
  if (type === 'create') return { path, before: '', after: content };
  const hunks = recordsOf(structuredPatch);
  if (hunks.length > 0) return { path, diff: hunks.flatMap(linesOf).join('\n') };
  const edits = Array.isArray(input['edits']) ? recordsOf(input['edits']) : undefined;
  return {
    path,
    before: input['old_string'],
    after: input['content'] ?? input['new_string'] ?? input['new_source'],
    edits: edits?.map((edit) => ({ before: edit['old_string'], after: edit['new_string'] })),
    isRepeated: [input, ...(edits ?? [])].some((edit) => edit['replace_all'] === true),
  };
}

function linesOf({ lines }: Fields): readonly unknown[] {
  return ['@@', ...listOf(lines)];
}

/** What the model reads when the user has refused. */
export const DENIED = 'User denied this action.';
const REFUSED: readonly unknown[] = [`Error: ${DENIED}`, 'User rejected tool use'];
const SILENT = '(Bash completed with no output)';

export function isRefused(outcome: unknown): boolean {
  return REFUSED.includes(outcome);
}

/** What a command has written; the result is what the model reads of it. */
export function commandOutput(outcome: Fields, result: string): string {
  const { stdout, stderr, backgroundTaskId, persistedOutputPath } = outcome;
  if (result === SILENT) return '';
  if (typeof stdout !== 'string' || backgroundTaskId) return result;
  const isCut = textOf(persistedOutputPath) !== '';
  return [stdout, textOf(stderr), isCut && '… output truncated'].filter(Boolean).join('\n');
}

/** The words of a result, which stand in parts where there are pictures too. */
export function resultText(content: unknown): string {
  if (typeof content === 'string') return content.replace(/^<tool_use_error>(.*)<\/tool_use_error>$/su, '$1');
  return recordsOf(content)
    .map(({ type, text }) => (type === 'text' ? textOf(text, Number.POSITIVE_INFINITY) : `[${textOf(type)}]`))
    .join('\n');
}
