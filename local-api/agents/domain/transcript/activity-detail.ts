/*
 * Cuts the payload of an activity down to a fixed list of fields, each bounded in text length,
 * entries, keys and depth. Where the agent has not reported changes with diffs of its own, the
 * path and the old and new text that the tool was asked to use are turned into evidence of one
 * change. That evidence takes the place of the picked changes and passes through the same bounds.
 */
import type { AgentFileChangeEvidence } from '#shared/agents/contract/agent-event.ts';
import { fieldsOf, isFields, type Fields } from '#shared/fields.ts';
import { createAgentFileChangeEvidence } from '../../agent-events/file-change-evidence.ts';
import { readString } from './content-readers.ts';

/* What a card shows of an activity. */

const DETAIL_KEYS = [
  'command',
  'cwd',
  'delta',
  'text',
  'explanation',
  'updateMode',
  'summaryIndex',
  'status',
  'kind',
  'tool',
  'description',
  'path',
  'query',
  'changes',
  'steps',
  'title',
  'message',
  'input',
  'result',
  'outputPreview',
  'error',
  'content',
  'detail',
  'metadata',
  'recoverable',
  'truncated',
  'exitCode',
  'duration',
  'durationMs',
  'elapsedMs',
  'diff',
  'patch',
  'outputPaths',
];

const MAX_TEXT = 64 * 1024;
const MAX_ENTRIES = 100;
const MAX_KEYS = 40;
const MAX_DEPTH = 4;

export function pickSafeActivityDetail(payload: Fields): Fields {
  const picked = DETAIL_KEYS.filter((key) => payload[key] !== undefined).map((key) => [
    key,
    boundProjectionValue(payload[key]),
  ]);
  const detail: Fields = Object.fromEntries(picked);
  // Null counts as missing, so a null input gives way to the arguments. When those are missing
  // too, the picked input stays as it was.
  const input = detail['input'] ?? boundProjectionValue(payload['arguments']);
  const changes = singleEditEvidence(payload);
  return {
    ...detail,
    ...(input !== undefined && { input }),
    ...(changes && { changes: boundProjectionValue(changes) }),
  };
}

function boundProjectionValue(value: unknown, depth = 0): unknown {
  // The field itself has depth 0, so five levels are kept and whatever lies at depth 5, even a
  // number, becomes the marker. This also ends the descent into a value that contains itself.
  if (depth > MAX_DEPTH) return '[truncated]';
  if (typeof value === 'string') return value.slice(0, MAX_TEXT);
  if (Array.isArray(value)) {
    return value.slice(0, MAX_ENTRIES).map((entry) => boundProjectionValue(entry, depth + 1) ?? null);
  }
  if (!isFields(value)) return value;
  const entries = Object.entries(value).filter(([, field]) => field !== undefined);
  return Object.fromEntries(
    entries
      .slice(0, MAX_KEYS)
      .map(([key, field]) => [key.slice(0, 100), boundProjectionValue(field, depth + 1)]),
  );
}

/** What a tool will do to one file, read from what it was asked, where the agent says no more. */
function singleEditEvidence(payload: Fields): AgentFileChangeEvidence[] | null {
  const { changes } = payload;
  const reported: readonly Fields[] = Array.isArray(changes) ? changes.filter(isFields) : [];
  if (reported.length > 1) return null;
  // An empty list ends here as well, since every holds when there are no entries. Only a payload
  // without a list, or with a single record that lacks a diff, goes on.
  if (Array.isArray(changes) && reported.every((change) => 'diff' in change)) return null;

  const input = fieldsOf(payload['input']);
  const [change] = reported;
  const path = firstText(
    payload['path'],
    input['path'],
    input['file_path'],
    input['filePath'],
    input['file'],
    change?.['path'],
  );
  const before = input['old_string'] ?? input['oldString'] ?? input['oldText'];
  const after = input['new_string'] ?? input['newString'] ?? input['newText'];
  const diff = payload['diff'] ?? payload['patch'] ?? input['diff'] ?? input['patch'];
  const isDiff = typeof diff === 'string';
  if (path === '' || !(isDiff || (typeof before === 'string' && typeof after === 'string'))) return null;

  const [evidence] = createAgentFileChangeEvidence([
    {
      path,
      before,
      after,
      diff,
      scope: 'fragment',
      basis: isDiff ? 'native' : 'request',
      unknownMultiplicity: input['replace_all'] === true,
    },
  ]);
  // Fields that the agent reported win over derived ones of the same name.
  return evidence ? [{ ...evidence, ...change, ...(evidence.diff && { diff: evidence.diff }) }] : null;
}

function firstText(...values: readonly unknown[]): string {
  return readString(values.find((value) => readString(value) !== ''));
}
