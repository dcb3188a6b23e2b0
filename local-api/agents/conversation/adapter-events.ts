import { redactSecretText } from '../agent-events/redaction.ts';
import type { AgentEvent } from '../agent-events/agent-event.ts';
import { withWorkspacePaths } from '../agent-events/workspace-paths.ts';
import type { LiveDisplay } from '../transcript/live-display.ts';
import { restorePrompt } from './restore-prompt.ts';

interface Place {
  readonly workspaceRoot: string;
  /** Paths of the user's machine that the agent got for an attachment, and the name that people know. */
  readonly privatePaths: ReadonlyMap<string, string>;
}

/** Shows what an adapter reports. What cannot be shown becomes a notice, so that it stops nothing that comes after it. */
export function showAdapterEvent(display: LiveDisplay, event: AgentEvent, place: Place): void {
  const { privatePaths, workspaceRoot } = place;
  const hidePaths = (text: string) =>
    [...privatePaths].reduce((shown, [path, name]) => shown.replaceAll(path, () => attachmentOf(name)), text);
  try {
    const hidden = privatePaths.size > 0 ? changeTexts(event, hidePaths) : event;
    display.apply(withWorkspacePaths(hidden, workspaceRoot));
  } catch (error) {
    const detail = redactSecretText(error);
    display.apply({
      type: 'notice',
      payload: { kind: 'error', problem: 'undrawable', message: '', detail },
    });
  }
}

/** The path of an attachment of former days, from its first sign. */
const STAGED =
  /(?<![^\s"'`()<>])[^\s"'`()<>]*?[/\\]agent-runtime[/\\]attachments[/\\]\d+-[\da-f-]{36}[/\\][\da-f-]{36}[/\\]([^\s"'`()<>]+)/gu;

/** What an agent tells again, as it was shown when it happened. */
export function restoreAdapterEvent(event: AgentEvent, workspaceRoot: string): AgentEvent {
  const hidePaths = (text: string) => text.replaceAll(STAGED, (_, name: string) => attachmentOf(name));
  return withWorkspacePaths(changeTexts(restorePrompt(event, workspaceRoot), hidePaths), workspaceRoot);
}

function attachmentOf(name: string): string {
  return `[attachment:${name}]`;
}

const MAX_DEPTH = 12;

function changeTexts<Value>(value: Value, change: (text: string) => string, depth = 0): Value {
  if (typeof value === 'string') return change(value) as Value;
  if (depth > MAX_DEPTH || typeof value !== 'object' || value === null) return value;
  const next = (field: unknown) => changeTexts(field, change, depth + 1);
  if (Array.isArray(value)) return value.map(next) as Value;
  return Object.fromEntries(Object.entries(value).map(([key, field]) => [key, next(field)])) as Value;
}
