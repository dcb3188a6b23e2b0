import { hash } from 'node:crypto';
import { AGENT_ACTIVITY_LIMITS } from '#shared/agent-activity/agent-activity.ts';
import { fieldsOf, isFields, type Fields } from '#shared/fields.ts';
import {
  HOOK_TEXT_LIMITS,
  isPathText,
  type HookInput,
  type HookPayload,
} from '#shared/agent-activity/hook-frame.ts';
import { projectShellReadPaths } from './shell-file-intent.ts';

/** Parameters of tools that name files, in small letters. */
const PATH_KEYS = new Set([
  'file_path',
  'filepath',
  'path',
  'paths',
  'directory',
  'root',
  'target_path',
  'source_path',
  'old_path',
  'new_path',
  'from',
  'to',
]);

const MAX_PATHS = AGENT_ACTIVITY_LIMITS.targetsPerActivity;
const MAX_DEPTH = 3;

/** What a patch says of its files: in the agents' own form, and as `diff` writes it. */
const PATCHED_FILE =
  /^(?:\*\*\* (?:(?:Add|Update|Delete) File|Move to):\s+(.+)|(?:---|\+\+\+)\s+(?:[ab]\/)?([^\t]+).*)$/;

/**
 * Keeps of an agent's record of a tool call which files it names. Texts and commands stay where they are. Null when it
 * is no such record.
 */
export function projectAgentHookPayload(record: unknown, workingFolder: string): HookPayload | null {
  if (!isFields(record)) return null;
  const extra = fieldsOf(record['extra']);
  const eventName = findText(record['hook_event_name'], record['event_name'], record['event']);
  if (eventName === null) return null;
  const toolName =
    findText(record['tool_name'], fieldsOf(record['tool'])['name'], record['name']) ?? 'unknown';
  const toolInput = [record['tool_input'], record['input'], record['args']].find(isFields) ?? {};
  const input = projectInput(toolInput, toolName);
  const sessionId = findText(record['session_id'], record['conversation_id'], record['task_id']);
  const turnId = findText(record['turn_id'], extra['turn_id']);
  const toolCallId =
    findText(record['tool_use_id'], record['tool_call_id'], record['call_id'], extra['tool_call_id']) ??
    deriveToolCallId(sessionId, turnId, toolName, input);
  return {
    eventName: bound(eventName, HOOK_TEXT_LIMITS.eventName),
    sessionId: sessionId && bound(sessionId, HOOK_TEXT_LIMITS.id),
    toolCallId: bound(toolCallId, HOOK_TEXT_LIMITS.id),
    toolName: bound(toolName, HOOK_TEXT_LIMITS.toolName),
    cwd: bound(findText(record['cwd'], record['working_directory']) ?? workingFolder, HOOK_TEXT_LIMITS.cwd),
    input,
  };
}

/** The records of the begin and the end of one call give the same id. */
function deriveToolCallId(...parts: readonly unknown[]): string {
  return `derived-${hash('sha256', JSON.stringify(parts), 'hex').slice(0, 24)}`;
}

function projectInput(toolInput: Fields, toolName: string): HookInput {
  const input: Record<string, string | readonly string[]> = {};
  const collected: string[] = [];
  collectPathFields(toolInput, input, collected, 0);
  if (/patch/i.test(toolName)) collected.push(...extractPatchPaths(toolInput['command']));
  const readPaths = projectShellReadPaths(toolName, toolInput);
  if (collected.length > 0) input['paths'] = [...new Set(collected)].slice(0, MAX_PATHS);
  if (readPaths.length > 0) input['read_paths'] = readPaths;
  return input;
}

/** A single path keeps the name of its parameter, which tells the source of a move from its target. */
function collectPathFields(
  fields: Fields,
  input: Record<string, string | readonly string[]>,
  collected: string[],
  depth: number,
): void {
  for (const [name, value] of Object.entries(fields)) {
    const key = name.toLowerCase();
    const values = Array.isArray(value) ? (value as readonly unknown[]) : [value];
    if (PATH_KEYS.has(key)) {
      const paths = values.map(trimPath).filter((path) => path !== null);
      if (paths.length === 1 && key !== 'paths') input[key] = paths[0]!;
      else collected.push(...paths);
    } else if (depth < MAX_DEPTH) {
      for (const inner of values.slice(0, MAX_PATHS)) {
        if (isFields(inner)) collectPathFields(inner, input, collected, depth + 1);
      }
    }
  }
}

function extractPatchPaths(patch: unknown): readonly string[] {
  if (typeof patch !== 'string') return [];
  return patch
    .split(/\r?\n/)
    .map((line) => PATCHED_FILE.exec(line))
    .map((match) => trimPath(match?.[1] ?? match?.[2]))
    .filter((path) => path !== null)
    .filter((path) => path !== '/dev/null');
}

function trimPath(value: unknown): string | null {
  const path = typeof value === 'string' ? value.trim() : null;
  return isPathText(path) ? path : null;
}

/** The first that is a text and not empty. */
function findText(...values: readonly unknown[]): string | null {
  return values.find((value): value is string => typeof value === 'string' && value !== '') ?? null;
}

function bound(text: string, maxLength: number): string {
  return text.slice(0, maxLength).replaceAll(/[\0\r\n]/g, ' ');
}
