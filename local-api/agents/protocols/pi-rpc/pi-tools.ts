import { fieldsOf, isFields, type Fields } from '#shared/fields.ts';
import type { ToldActivity } from '../../agent-events/agent-event.ts';
import { describeFileChanges, type ToldFileChange } from '../../agent-events/file-changes.ts';
import { recordsOf, textOf } from '../agent-records.ts';
import { contentText } from './pi-dialect.ts';

/* What Pi's tools do, in the words of a conversation. */

export interface PiTool {
  readonly name: string;
  readonly args: Fields;
  /** What it has said so far. */
  readonly output: string;
}

/** Those of extensions too. */
const SHELLS = ['bash', 'shell', 'powershell'];
const EDITS = ['edit', 'multiedit', 'write'];

/** `result` is what the tool says that it did. */
export function describeTool(
  { name, args, output }: PiTool,
  status: ToldActivity['status'],
  result?: unknown,
): ToldActivity {
  const tool = name.toLowerCase();
  const isCommand = SHELLS.includes(tool);
  const isEdit = EDITS.includes(tool);
  const command = textOf(args['command']);
  const path = textOf(args['path'] || args['filePath'] || args['file_path']);
  const label = isCommand ? command.slice(0, 240) : [name || 'Tool', path].join(' ').trim();
  return {
    kind: isEdit ? 'file-change' : isCommand ? 'command' : 'tool',
    tool,
    label: label || 'Run command',
    status,
    input: args,
    path: path || null,
    command: command || null,
    ...(isEdit && { changes: describeFileChanges([changeOf(tool, args, path, result)]) }),
    // That a file was changed shows in its changes.
    output: isEdit && status !== 'failed' ? '' : output,
  };
}

/** What the tool says that it did, else what it was asked to do. */
function changeOf(tool: string, args: Fields, path: string, result: unknown): ToldFileChange {
  const diff = nativeDiff(fieldsOf(fieldsOf(result)['details']));
  if (diff !== null) return { path, diff };
  const edits = args['edits'];
  return {
    path,
    before: args['oldText'],
    after: tool === 'write' ? args['content'] : args['newText'],
    edits: Array.isArray(edits)
      ? recordsOf(edits).map(({ oldText, newText }) => ({ before: oldText, after: newText }))
      : undefined,
  };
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
