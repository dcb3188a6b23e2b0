import { posix, win32 } from 'node:path';
import { canonicalPath } from '../../files/canonical-path.ts';
import type { AgentEvent } from './agent-event.ts';

/*
 * Agents report the paths of the machine. In a conversation files go by their path within the project; of one outside it
 * only the name is told, unless it changes.
 */

type PathRules = Pick<typeof posix, 'basename' | 'isAbsolute' | 'relative' | 'resolve' | 'sep'>;
const hostRules: PathRules = process.platform === 'win32' ? win32 : posix;

/** Under which tools are given a path. */
const PATH_KEYS = ['path', 'file', 'filepath', 'file_path', 'filePath'];

/** The path within the project, with "/"; null for one outside it, and for the project itself. */
export function workspacePathOf(workspaceRoot: string, given: string, rules = hostRules): string | null {
  if (given.trim() === '' || given.includes('://')) return null;
  const root = rules.resolve(workspaceRoot);
  const path = rules.relative(root, rules.resolve(root, given));
  const isOutside =
    path === '' || path === '..' || path.startsWith(`..${rules.sep}`) || rules.isAbsolute(path);
  return isOutside ? null : path.split(rules.sep).join('/');
}

/** Whoever allows something also sees where a file outside the project lies, and that a link leads there. */
function placeOf(workspaceRoot: string, given: string, rules: PathRules): string {
  const own = workspacePathOf(workspaceRoot, given, rules);
  if (own === null) return given;
  try {
    const real = canonicalPath(rules.resolve(workspaceRoot, own));
    const isInside = workspacePathOf(canonicalPath(workspaceRoot), real, rules) !== null;
    return isInside ? own : `${own} → ${real}`;
  } catch {
    return own; // nor can the agent get there
  }
}

/** The event with the paths of the project, also where its words mention them. */
export function withWorkspacePaths(event: AgentEvent, workspaceRoot: string, rules = hostRules): AgentEvent {
  if (event.type === 'approval.requested') {
    const paths = event.payload.path?.split('\n') ?? [];
    const path = paths.map((each) => placeOf(workspaceRoot, each, rules)).join('\n');
    return path ? { ...event, payload: { ...event.payload, path } } : event;
  }
  if (event.type !== 'activity.updated') return event;

  const names = new Map<string, string>();
  function shorten(given: string): string | null {
    const path = workspacePathOf(workspaceRoot, given, rules);
    const name = path ?? rules.basename(given);
    // An empty name would be found between all letters.
    if (rules.basename(given) !== '' && name !== given) names.set(given, name);
    return path;
  }
  const { path, changes, input, label } = event.payload;
  const shown = {
    ...(path && { path: shorten(path) }),
    ...(changes && {
      changes: changes.map((change) => ({ ...change, path: shorten(change.path) ?? change.path })),
    }),
    ...(input && {
      input: Object.fromEntries(
        Object.entries(input)
          .map(([key, value]) => {
            const isPath = PATH_KEYS.includes(key) && typeof value === 'string';
            return [key, isPath ? shorten(value) : value] as const;
          })
          .filter(([, value]) => value !== null),
      ),
    }),
  };
  // As a text the new name could hold signs such as "$&".
  const mention = (text: string) =>
    [...names].reduce((kept, [given, name]) => kept.replaceAll(given, () => name), text);
  return { ...event, payload: { ...event.payload, ...shown, ...(label && { label: mention(label) }) } };
}
