import { posix, win32 } from 'node:path';
import type { AgentEvent } from '#shared/agents/contract/agent-event.ts';
import { isFields, type Fields } from '#shared/fields.ts';

/*
 * Agents report the paths of the machine. In a conversation files go by their path within the project; of one outside it
 * only the name is told.
 */

type PathRules = Pick<typeof posix, 'basename' | 'isAbsolute' | 'relative' | 'resolve' | 'sep'>;
const hostRules: PathRules = process.platform === 'win32' ? win32 : posix;

const MAX_CHANGES = 100;
const PATH_KEYS = ['path', 'file', 'filepath', 'file_path', 'filePath'];
const ACTIVITY_TYPES = new Set<AgentEvent['type']>([
  'tool.started',
  'tool.progress',
  'tool.completed',
  'file.change.updated',
  'provider.activity',
]);

/** The path within the project, with "/"; null for one outside it, and for the project itself. */
export function normalizeAgentWorkspaceEventPath(
  workspaceRoot: unknown,
  candidate: unknown,
  rules: PathRules = hostRules,
): string | null {
  if (typeof workspaceRoot !== 'string' || !rules.isAbsolute(workspaceRoot)) return null;
  if (typeof candidate !== 'string' || candidate.trim() === '' || candidate.includes('://')) return null;
  const root = rules.resolve(workspaceRoot);
  const path = rules.relative(root, rules.resolve(root, candidate));
  const isOutside =
    path === '' || path === '..' || path.startsWith(`..${rules.sep}`) || rules.isAbsolute(path);
  return isOutside ? null : path.split(rules.sep).join('/');
}

/** The event with the paths of the project, also where its words mention them. */
export function normalizeAgentEventWorkspacePaths(
  event: AgentEvent,
  workspaceRoot: string,
  rules: PathRules = hostRules,
): AgentEvent {
  if (event.type === 'approval.requested') return withShortPaths(event, workspaceRoot, rules);
  if (!ACTIVITY_TYPES.has(event.type) || !isFields(event.payload) || !rules.isAbsolute(workspaceRoot)) {
    return event;
  }
  const names = new Map<string, string>();

  function withPaths(record: Fields): Fields {
    const rewritten: Record<string, unknown> = { ...record };
    for (const key of PATH_KEYS) {
      const reported = record[key];
      if (typeof reported !== 'string') continue;
      const path = normalizeAgentWorkspaceEventPath(workspaceRoot, reported, rules);
      if (path === null) delete rewritten[key];
      else rewritten[key] = path;
      // An empty name would be found between all letters.
      if (rules.basename(reported) !== '' && path !== reported) {
        names.set(reported, path ?? rules.basename(reported));
      }
    }
    return rewritten;
  }

  function withPathsInList(list: unknown, keeps: (entry: Fields) => boolean): Fields[] | undefined {
    if (!Array.isArray(list)) return undefined;
    return list.filter(isFields).map(withPaths).filter(keeps);
  }

  function withChanges(record: Fields): Fields {
    const { changes } = record;
    const kept = withPathsInList(Array.isArray(changes) ? changes.slice(0, MAX_CHANGES) : null, (change) =>
      PATH_KEYS.some((key) => typeof change[key] === 'string'),
    );
    return kept ? { ...record, changes: kept } : record;
  }

  const payload: Fields = event.payload;
  const { input } = payload;
  const locations = withPathsInList(payload['locations'], ({ path }) => typeof path === 'string');
  const rewritten = {
    ...withChanges(withPaths(payload)),
    ...(isFields(input) && { input: withChanges(withPaths(input)) }),
    ...(locations && { locations }),
  };
  const words = ['label', 'title', 'summary'].flatMap((key) => {
    const text = payload[key];
    return typeof text === 'string' ? [[key, mention(text, names)]] : [];
  });
  return { ...event, payload: { ...rewritten, ...Object.fromEntries(words) } };
}

function mention(text: string, names: ReadonlyMap<string, string>): string {
  // As a text the new name could hold signs such as "$&".
  return [...names].reduce((kept, [reported, name]) => kept.replaceAll(reported, () => name), text);
}

/** Whoever allows something also sees where a file outside the project lies. */
function withShortPaths(event: AgentEvent, workspaceRoot: string, rules: PathRules): AgentEvent {
  const { path } = event.payload as Fields;
  if (typeof path !== 'string') return event;
  const shorten = (each: string) => normalizeAgentWorkspaceEventPath(workspaceRoot, each, rules) ?? each;
  return {
    ...event,
    payload: { ...event.payload, path: path.split('\n').map(shorten).join('\n') },
  } as AgentEvent;
}
