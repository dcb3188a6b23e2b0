import type { AgentActivity } from '#shared/agents/contract/display.ts';
import { fieldsOf, isFields, usableText } from '#shared/fields.ts';

/* What a card says of something that an agent has done. Agents report it in many ways. */

export type ActivityGlyph =
  | 'command'
  | 'search'
  | 'read'
  | 'edit'
  | 'write'
  | 'list'
  | 'fetch'
  | 'plan'
  | 'thought'
  | 'problem'
  | 'tool';

export interface ActivityChange {
  readonly path: string;
  readonly additions: number | null;
  readonly deletions: number | null;
  readonly removed: readonly string[];
  readonly added: readonly string[];
  readonly diff: string;
  /** There was more than is kept of it. */
  readonly isCut: boolean;
}

export interface ActivityView {
  readonly glyph: ActivityGlyph;
  /** What it is about, in a few words; empty when its sign says everything. */
  readonly subject: string;
  readonly command: string;
  /** The one file or folder that it has looked at. */
  readonly path: string;
  readonly changes: readonly ActivityChange[];
  readonly steps: readonly { readonly step: string; readonly isDone: boolean }[];
  readonly request: string;
  readonly result: string;
  readonly isCut: boolean;
}

const MAX_ENTRIES = 100;
const MAX_PATH_LENGTH = 4_096;
const MAX_SUBJECT_LENGTH = 2_048;
/** Of what a command writes, agents and conversations keep the end; what was cut has exactly these lengths. */
const CUT_LENGTHS = [32 * 1024, 64 * 1024];
const READS: readonly ActivityGlyph[] = ['read', 'search', 'list'];
const RUNNING = ['running', 'pending', 'in-progress'];

/** By the names of tools, without spaces, underscores and hyphens. */
const GLYPHS = new Map<string, ActivityGlyph>([
  ...['bash', 'shell', 'command', 'terminal'].map((name) => [name, 'command'] as const),
  ...['grep', 'search', 'find', 'filesearch', 'websearch', 'glob'].map((name) => [name, 'search'] as const),
  ...['read', 'readfile', 'view', 'openfile'].map((name) => [name, 'read'] as const),
  ...['edit', 'patch', 'applypatch', 'replace', 'filechange'].map((name) => [name, 'edit'] as const),
  ...['write', 'writefile', 'create', 'createfile'].map((name) => [name, 'write'] as const),
  ...['list', 'ls', 'listfiles', 'foldersearch'].map((name) => [name, 'list'] as const),
  ...['fetch', 'webfetch', 'browse'].map((name) => [name, 'fetch'] as const),
]);
const READERS = new Map<string, ActivityGlyph>([
  ...['rg', 'grep', 'find', 'fd'].map((name) => [name, 'search'] as const),
  ...['cat', 'head', 'tail', 'bat'].map((name) => [name, 'read'] as const),
  ['ls', 'list'],
]);

export function isActivityRunning({ status }: AgentActivity): boolean {
  return RUNNING.includes(status);
}

export function describeActivity(activity: AgentActivity): ActivityView {
  const { detail, output, kind } = activity;
  const command = withoutShell(usableText(detail['command']) ?? '');
  const input = fieldsOf(detail['input']);
  const changes = changesOf(detail['changes']);
  const glyph = glyphOf(activity, command);
  const named = usableText(detail['path']) ?? usableText(input['path']) ?? usableText(input['file_path']);
  const path = changes.length === 0 && READS.includes(glyph) ? (named ?? '').slice(0, MAX_PATH_LENGTH) : '';
  const sought = usableText(detail['query']) ?? usableText(input['pattern']) ?? usableText(input['query']);
  const subject =
    command || changes.map((change) => change.path).join(', ') || (sought ?? path) || activity.label;
  return {
    glyph,
    subject: subject.slice(0, MAX_SUBJECT_LENGTH),
    command,
    path,
    changes,
    steps: stepsOf(detail['steps']),
    request: kind === 'tool' && !command && glyph !== 'read' ? requestOf(detail['input']) : '',
    result: output || resultOf(detail),
    isCut: detail['truncated'] === true || CUT_LENGTHS.includes(output.length),
  };
}

/** Some agents hand every command to a shell, in quotation marks. */
function withoutShell(command: string): string {
  const quoted = /^(?:\/\S*\/)?(?:ba|z|da)?sh -l?c '([\s\S]*)'$/u.exec(command)?.[1];
  const parts = quoted?.split(String.raw`'\''`);
  return !parts || parts.some((part) => part.includes("'")) ? command : parts.join("'");
}

/** The agent has made room by summarising what was said. */
export function isContextCompaction({ kind, detail }: AgentActivity): boolean {
  return kind === 'tool' && detail['tool'] === 'compaction';
}

const NUMBERED_PLACE = /^([^:*?"<>|]+):\d+(?::|$)/u;
const FILE_NAME = /^[^\s:*?"<>|](?:[^:*?"<>|]*[\\/])?[^:*?"<>|\\/]*\.\w+$/u;

/** The file that a line such as `src/total.ts:12: sum` is about. */
export function pathOfSearchResult(line: string): string | null {
  return NUMBERED_PLACE.exec(line)?.[1] ?? FILE_NAME.exec(line)?.[0] ?? null;
}

/** Only for the sign: a command that reads can still do more. */
function glyphOf({ kind, detail }: AgentActivity, command: string): ActivityGlyph {
  switch (kind) {
    case 'command':
      return readerOf(command) ?? 'command';
    case 'file-change':
      return GLYPHS.get(plainName(detail['tool'])) ?? 'edit';
    case 'plan':
      return 'plan';
    case 'reasoning':
      return 'thought';
    case 'warning':
    case 'error':
      return 'problem';
    case 'tool':
      return GLYPHS.get(plainName(detail['tool'])) ?? 'tool';
  }
}

function readerOf(command: string): ActivityGlyph | undefined {
  if (/[;&|<>`\n\r]|\$\(|\s-(?:delete|exec|execdir|ok|okdir|fprint\w*|fls|-pre\b)/u.test(command))
    return undefined;
  const program = /^(?:command\s+)?(?:env\s+)?(?:\w+=\S*\s+)*(?:\/\S*\/)?([\w.+-]+)/u.exec(
    command.trim(),
  )?.[1];
  return READERS.get(program ?? '');
}

function plainName(value: unknown): string {
  return (usableText(value) ?? '').toLowerCase().replaceAll(/[\s_-]/gu, '');
}

function changesOf(value: unknown): readonly ActivityChange[] {
  const entries = Array.isArray(value) ? value.slice(0, MAX_ENTRIES) : [];
  return entries.filter(isFields).flatMap((change) => {
    const path = usableText(change['path']) ?? usableText(change['file']) ?? usableText(change['filepath']);
    if (path === null) return [];
    const blocks = Array.isArray(change['blocks'])
      ? change['blocks'].slice(0, MAX_ENTRIES).map(fieldsOf)
      : [];
    const textsOf = (name: string) =>
      blocks.map((block) => block[name]).filter((text) => typeof text === 'string');
    return {
      path: path.slice(0, MAX_PATH_LENGTH),
      additions: countOf(change['additions']),
      deletions: countOf(change['deletions']),
      removed: textsOf('removed'),
      added: textsOf('added'),
      diff: typeof change['diff'] === 'string' ? change['diff'] : '',
      isCut: change['truncated'] === true,
    };
  });
}

function countOf(value: unknown): number | null {
  return typeof value === 'number' && Number.isFinite(value) ? Math.max(0, Math.trunc(value)) : null;
}

function stepsOf(value: unknown): ActivityView['steps'] {
  const entries = Array.isArray(value) ? value.slice(0, MAX_ENTRIES).map(fieldsOf) : [];
  return entries.flatMap(({ step, status }) => {
    const text = usableText(step);
    return text === null ? [] : [{ step: text, isDone: status === 'completed' }];
  });
}

function requestOf(input: unknown): string {
  if (input === undefined || input === null) return '';
  const fields = fieldsOf(input);
  const lines = Object.entries(fields).map(
    ([name, value]) => `${name}: ${typeof value === 'string' ? value : JSON.stringify(value)}`,
  );
  return typeof input === 'string' ? input : lines.join('\n');
}

function resultOf(detail: AgentActivity['detail']): string {
  const { result, text, explanation, delta, message, error } = detail;
  const content = fieldsOf(result)['content'] ?? detail['content'];
  const parts = Array.isArray(content) ? content.slice(0, MAX_ENTRIES).map(fieldsOf) : [];
  const texts = parts
    .map((part) => usableText(part['text']) ?? usableText(part['uri']))
    .filter((each) => each !== null);
  const candidates = [delta, texts.join('\n'), result, text, explanation, message, error];
  return candidates.map(usableText).find((each) => each !== null) ?? '';
}
