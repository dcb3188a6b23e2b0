import type { AgentActivity } from '#shared/agents/contract/display.ts';
import { usableText, type Fields } from '#shared/fields.ts';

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

export interface ActivityView {
  readonly glyph: ActivityGlyph;
  /** What it is about, in a few words; empty when its sign says everything. */
  readonly subject: string;
  readonly command: string;
  /** The one file or folder that it has looked at. */
  readonly path: string;
  /** What a tool was given that nobody here knows. */
  readonly request: string;
}

const MAX_SUBJECT_LENGTH = 2_048;
const READS: readonly ActivityGlyph[] = ['read', 'search', 'list'];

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
  ...['cat', 'head', 'tail', 'bat', 'nl'].map((name) => [name, 'read'] as const),
  ['ls', 'list'],
]);

export function describeActivity(activity: AgentActivity): ActivityView {
  const { kind, label, changes = [], input } = activity;
  const command = activity.command ?? '';
  const glyph = glyphOf(activity, command);
  const path = changes.length === 0 && READS.includes(glyph) ? (activity.path ?? '') : '';
  const sought = usableText(input?.['query']) ?? usableText(input?.['pattern']);
  const subject = command || changes.map((change) => change.path).join(', ') || (sought ?? path) || label;
  const isUnknown = kind === 'tool' && command === '' && glyph !== 'read';
  return {
    glyph,
    subject: subject.slice(0, MAX_SUBJECT_LENGTH),
    command,
    path,
    request: isUnknown ? requestOf(input ?? {}) : '',
  };
}

/** The agent has made room by summarising what was said. */
export function isContextCompaction({ tool }: AgentActivity): boolean {
  return tool === 'compaction';
}

const NUMBERED_PLACE = /^([^:*?"<>|]+):\d+(?::|$)/u;
const FILE_NAME = /^[^\s:*?"<>|](?:[^:*?"<>|]*[\\/])?[^:*?"<>|\\/]*\.\w+$/u;

/** The file that a line such as `src/total.ts:12: sum` is about. */
export function pathOfSearchResult(line: string): string | null {
  return NUMBERED_PLACE.exec(line)?.[1] ?? FILE_NAME.exec(line)?.[0] ?? null;
}

/** Only for the sign: a command that reads can still do more. */
function glyphOf({ kind, tool }: AgentActivity, command: string): ActivityGlyph {
  switch (kind) {
    case 'command':
      return readerOf(command) ?? 'command';
    case 'file-change':
      return GLYPHS.get(plainName(tool)) ?? 'edit';
    case 'plan':
      return 'plan';
    case 'reasoning':
      return 'thought';
    case 'warning':
    case 'error':
      return 'problem';
    case 'tool':
      return GLYPHS.get(plainName(tool)) ?? 'tool';
  }
}

function readerOf(command: string): ActivityGlyph | undefined {
  if (/[;&|<>`\n\r]|\$\(|\s-(?:delete|exec|execdir|ok|okdir|fprint\w*|fls|-pre\b)/u.test(command))
    return undefined;
  const program = /^(?:command\s+)?(?:env\s+)?(?:\w+=\S*\s+)*(?:\/\S*\/)?([\w.+-]+)/u.exec(
    command.trim(),
  )?.[1];
  if (/^(?:command\s+)?git\s+grep\b/u.test(command.trim())) return 'search';
  if (program === 'sed') return /\s-n\s(?!.*\s-i)/u.test(command) ? 'read' : undefined; // else it writes
  return READERS.get(program ?? '');
}

function plainName(name = ''): string {
  return name.toLowerCase().replaceAll(/[\s_-]/gu, '');
}

function requestOf(input: Fields): string {
  const lines = Object.entries(input).map(
    ([name, value]) => `${name}: ${typeof value === 'string' ? value : JSON.stringify(value)}`,
  );
  return lines.join('\n');
}
