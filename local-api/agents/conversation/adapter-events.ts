import { redactSecretText } from '../agent-events/redaction.ts';
import type { AgentEvent } from '../agent-events/agent-event.ts';
import { withWorkspacePaths } from '../agent-events/workspace-paths.ts';
import type { LiveDisplay } from '../transcript/live-display.ts';

interface Place {
  readonly workspaceRoot: string;
  /** Paths of the user's machine that the agent got for an attachment, and the name that people know. */
  readonly privatePaths: ReadonlyMap<string, string>;
}

/** Shows what an adapter reports. What cannot be shown becomes a notice, so that it stops nothing that comes after it. */
export function showAdapterEvent(display: LiveDisplay, event: AgentEvent, place: Place): void {
  try {
    display.apply(
      withWorkspacePaths(hidePaths(event, place.privatePaths) as AgentEvent, place.workspaceRoot),
    );
  } catch (error) {
    const detail = redactSecretText(error);
    display.apply({
      type: 'notice',
      payload: { kind: 'error', problem: 'undrawable', message: '', detail },
    });
  }
}

function hidePaths(value: unknown, paths: ReadonlyMap<string, string>, depth = 0): unknown {
  if (paths.size === 0 || depth > 12) return value;
  if (typeof value === 'string') {
    return [...paths].reduce(
      (text, [path, name]) => text.replaceAll(path, () => `[attachment:${name}]`),
      value,
    );
  }
  if (Array.isArray(value)) return value.map((entry) => hidePaths(entry, paths, depth + 1));
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(
    Object.entries(value).map(([key, field]) => [key, hidePaths(field, paths, depth + 1)]),
  );
}
